/*
 * Keeps one check-in card up to date and sends today's check-in from it. The first function loads
 * the status and the campaigns, finds the next moment at which they may change, and sets an alarm
 * that loads them again and arms itself anew. The second decides through `enabled` whether the
 * card may ask the server at all, turns the loaded data into options, and derives the sending
 * state from the chat's messages instead of storing its own. Options are judged by `clock`, which
 * moves only when `arm` or the alarm sets it.
 */
import type { ChatMessage } from '@vostrala/api/records/chat'
import { computed, onMounted, onScopeDispose, reactive, ref, watch } from 'vue'
import { accountEpoch, featureFlags, useAccount, useLatest } from '../../core/data'
import { useResource } from '../../core/resources'
import { windowVisible } from '../../ui'
import { useChat } from '../store'
import { refetchShared, useCheckinStatus } from './checkin-queries'
import { useCheckinEligibility } from './eligibility'
import { checkinProgressOptions, keptProgressOption, nextBoundary } from './progress-options'
import { useAlarm, useServerClock } from './server-clock'

/** Loads the check-in status and the campaigns. Loads them again whenever passing time may have changed them. */
function useCurrentStanding(clubId: () => number, enabled: () => boolean) {
  const status = useCheckinStatus(clubId, enabled)
  const campaigns = reactive(useResource('club-campaigns/all', () => [clubId()], { enabled }))
  const serverNow = useServerClock(() => status.data)
  const clock = ref(serverNow())
  const alarm = useAlarm()
  const refreshes = useLatest()

  function arm() {
    alarm.clear()
    clock.value = serverNow()
    if (!enabled() || !status.data) return
    const boundary = nextBoundary(status.data, campaigns.data, clock.value)
    if (boundary === Infinity) return
    // The extra 50 ms put the request just after the boundary. At noon in China with no earlier
    // campaign date, the boundary is midnight, so the alarm rings after 12 hours and 50 ms.
    alarm.set(boundary - clock.value + 50, () => {
      clock.value = serverNow()
      void refresh()
    })
  }

  async function refresh() {
    if (!enabled()) return
    const own = refreshes.begin()
    const club = clubId()
    await Promise.all([refetchShared(`status/${club}`, status), refetchShared(`all/${club}`, campaigns)])
    // `refetchShared` doesn't reject, so this also runs after a failed load. The watcher below
    // sees only changed data, so without this call a failed refresh would leave the card without
    // an alarm.
    if (!own.aborted) arm()
  }

  watch([() => status.data?.server_time, () => campaigns.data], arm)
  watch([enabled, clubId, accountEpoch], () => {
    alarm.clear()
    // A refresh still running for the former club or account must not arm the alarm for the new
    // one.
    refreshes.end()
    void refresh()
  })

  // Timers don't run while the machine sleeps, so the card is also refreshed when the user comes back to it.
  const refreshIfSeen = () => void (document.hidden || refresh())
  // While the window is hidden in the tray, `document.hidden` stays false. Only `windowVisible` tells of its return.
  watch(windowVisible, (shown) => shown && refresh())
  // The watchers above don't run at once, so data that is there from the start needs this first
  // `arm`.
  onMounted(() => {
    arm()
    window.addEventListener('focus', refresh)
    document.addEventListener('visibilitychange', refreshIfSeen)
  })
  onScopeDispose(() => {
    window.removeEventListener('focus', refresh)
    document.removeEventListener('visibilitychange', refreshIfSeen)
  })

  return { status, campaigns, clock, refresh }
}

export function useCheckinCard(props: { message: ChatMessage; active: boolean }) {
  const chat = useChat()
  const account = useAccount()
  const conversationId = computed(() => props.message.conversation_id)
  const conversation = computed(() => chat.conversations.find(({ id }) => id === conversationId.value))
  const clubId = () => conversation.value?.club_id ?? 0
  const owner = computed(
    () =>
      conversation.value?.kind === 'club_service' &&
      conversation.value.service_member_user_id === account.currentUser?.id,
  )
  const enabled = () =>
    props.message.kind === 'checkin_entry' &&
    props.active &&
    featureFlags.club_checkins &&
    owner.value &&
    clubId() > 0

  const { status, campaigns, clock, refresh } = useCurrentStanding(clubId, enabled)
  const eligible = useCheckinEligibility(clubId, () => status.data, enabled, refresh)

  const detailsOpen = ref(false)
  const viewedReward = ref<{ id: number; name: string } | null>(null)
  const chosenKey = ref<string | null>(null)

  const options = computed(() => {
    if (!status.data) return []
    const listed = checkinProgressOptions(status.data, campaigns.data, clock.value)
    const kept = keptProgressOption(campaigns.data, chosenKey.value, clock.value)
    // A won campaign is no longer listed as running, so it is put back in front. The check by key
    // avoids showing it twice when it is listed as a prize to confirm.
    return kept && !listed.some(({ key }) => key === kept.key) ? [kept, ...listed] : listed
  })
  const shown = computed(() => options.value.find(({ key }) => key === chosenKey.value) ?? options.value[0])

  /** Today's check-in while the server hasn't confirmed it. */
  const unsent = computed(() =>
    chat.messages
      .get(conversationId.value)
      ?.find(
        ({ kind, status: sendState, payload }) =>
          kind === 'checkin' && sendState && (payload.expected_day ?? payload.day) === status.data?.today,
      ),
  )
  // A second click in a row stops here: the first has put a pending message into the chat, which
  // makes `maySend` false.
  const sending = computed(() => unsent.value?.status === 'pending')
  const failed = computed(() => (unsent.value?.status === 'failed' ? unsent.value : undefined))
  const maySend = computed(() => enabled() && !sending.value && eligible.value)

  /** `again` sends today's check-in once more, so that a campaign that has opened since then counts it. */
  function checkIn(again = false) {
    if (!maySend.value || !status.data || (status.data.checked_today && !again)) return
    // Pins the option on screen before sending. If this check-in wins the campaign,
    // `keptProgressOption` can find it only by this key.
    chosenKey.value = shown.value?.key ?? null
    if (failed.value) chat.retry(conversationId.value, failed.value.client_msg_id)
    else chat.enqueue(conversationId.value, { kind: 'checkin', payload: { expected_day: status.data.today } })
  }

  function closeDialogs() {
    detailsOpen.value = false
    viewedReward.value = null
  }
  watch(enabled, (on) => on || closeDialogs())
  // The choice belongs to one club, account and month, so it is dropped when one of them changes.
  watch([conversationId, clubId, accountEpoch, () => status.data?.month], () => {
    closeDialogs()
    chosenKey.value = null
  })

  return reactive({
    conversation,
    clubId: computed(clubId),
    owner,
    enabled: computed(enabled),
    status,
    campaigns,
    eligible,
    options,
    shown,
    chosenKey,
    sending,
    failed,
    maySend,
    detailsOpen,
    viewedReward,
    checkIn,
    refresh,
  })
}
