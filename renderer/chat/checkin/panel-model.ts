/*
 * Holds the state of a club's check-in panel: the status, one page of campaigns, and the retry for
 * rewards that are still held. Status and campaigns load separately and are merged into common
 * loading and error values for the view. `retryClaim` only reports how the request went; it
 * doesn't load the data again itself. A change of club puts all local state back to its start.
 */
import { computed, reactive, ref, watch, watchEffect } from 'vue'
import { api } from '../../core/api'
import { featureFlags, useLatest } from '../../core/data'
import { useResource } from '../../core/resources'
import { failureText } from '../../ui'
import { refetchShared, useCheckinStatus } from './checkin-queries'
import { useCheckinEligibility } from './eligibility'
import { isUndecided } from './progress-options'

export function useCheckinPanel(clubId: () => number) {
  const enabled = () => featureFlags.club_checkins && clubId() > 0
  const page = ref(1)
  const viewedReward = ref<{ id: number; name: string } | null>(null)
  const claims = useLatest()
  const retrying = ref(false)
  const notice = ref('')
  const error = ref('')

  const status = useCheckinStatus(clubId, enabled)
  // The page is part of the key, so setting `page` is enough to load another page.
  const campaigns = reactive(useResource('club-campaigns', () => [clubId(), page.value], { enabled }))
  /** The number of all campaigns. It is kept when a page fails to load, so that the pager stays. */
  const total = ref(0)
  watchEffect(() => {
    if (campaigns.status === 'success') total.value = campaigns.data.total
  })
  // The campaigns' `refetch` is called directly and may reject, unlike `refetchShared`.
  // `allSettled` keeps one failure from hiding the other result or rejecting the refresh.
  const refresh = () => Promise.allSettled([refetchShared(`status/${clubId()}`, status), campaigns.refetch()])
  const eligible = useCheckinEligibility(clubId, () => status.data, enabled, refresh)

  const entries = computed(() => campaigns.data.items)
  const rewards = computed(() => status.data?.rewards ?? [])
  const hasHeldRewards = computed(
    () =>
      (status.data?.pending_voucher_rewards ?? 0) > 0 ||
      rewards.value.some(({ kind, state }) => kind === 'voucher' && state === 'pending'),
  )

  /** Whether a campaign may have opened after today's check-in. Reads the clock, so it can't be a `computed`. */
  const canUpdateProgress = () =>
    Boolean(status.data?.checked_today) &&
    eligible.value &&
    entries.value.some((entry) => isUndecided(entry, Date.now()) && (entry.eligible || entry.participant))

  async function retryClaim() {
    if (retrying.value) return
    // `own` ties the outcome to this run. After a change of club, neither the notice nor the error
    // of the former club may appear.
    const own = claims.begin()
    retrying.value = true
    notice.value = error.value = ''
    try {
      await api.claimCheckinRewards(clubId())
      if (!own.aborted) notice.value = '已重试领取，余额不足以容纳的奖励会继续保留'
    } catch (failure) {
      if (!own.aborted) error.value = failureText(failure, '操作失败，请稍后重试')
    } finally {
      if (!own.aborted) retrying.value = false
    }
  }

  watch(clubId, () => {
    claims.end()
    // The ended run skips its own reset in `finally`, so without this line the button would stay
    // blocked for the new club.
    retrying.value = false
    viewedReward.value = null
    page.value = 1
    total.value = 0
    notice.value = error.value = ''
  })

  return reactive({
    status: computed(() => status.data),
    loading: computed(() => status.loading || campaigns.loading),
    fetching: computed(() => status.isLoading || campaigns.isLoading),
    loadError: computed(() => status.errorText || campaigns.errorText),
    total,
    entries,
    rewards,
    page,
    eligible,
    hasHeldRewards,
    retrying,
    notice,
    error,
    viewedReward,
    canUpdateProgress,
    retryClaim,
    refresh,
  })
}
