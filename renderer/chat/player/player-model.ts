import { computed, onScopeDispose, ref, watch, watchEffect, type ShallowUnwrapRef } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { accountEpoch, featureFlags, useAccount, useLatest } from '../../core/data'
import { changeResource, useResource } from '../../core/resources'
import { points } from '../../people'
import { failureText, useCopied } from '../../ui'
import { openStewardConversation } from '../store'

/** The skeleton only appears after this delay. If the player has loaded by then, it is never shown. */
const SKELETON_AFTER_MS = 220

const hours = (minutes: number) => (minutes < 60 ? `${minutes} 分钟` : `${Math.floor(minutes / 60)} 小时`)

function useCard(userId: () => number) {
  const showRatings = computed(() => featureFlags.reputation)
  const card = useResource('player-card', () => [userId()])
  const ratings = useResource('player-card/ratings', () => [userId()], { enabled: showRatings })
  const profile = card.data
  const reputation = computed(() => {
    if (ratings.data.value) return ratings.data.value.summary
    const player = profile.value?.player
    return player ? { average: player.host_rating, total: player.host_rating_count } : null
  })

  const visible = ref(false)
  const timer = setTimeout(() => (visible.value = true), SKELETON_AFTER_MS)
  watchEffect(() => {
    if (profile.value || card.errorText.value) visible.value = true
  })
  onScopeDispose(() => clearTimeout(timer))

  return {
    visible,
    profile,
    loadError: computed(() => (card.errorText.value ? failureText(card.error.value, '加载失败') : '')),
    showRatings,
    reputation,
    rated: computed(() => (reputation.value?.total ?? 0) > 0),
    ratings: computed(() => ratings.data.value?.items ?? []),
    wornMedals: computed(() => [
      ...new Map(profile.value?.medal_displays.map((medal) => [medal.medal_id, medal])).values(),
    ]),
  }
}

export type PlayerDialogModel = ShallowUnwrapRef<ReturnType<typeof usePlayerDialogModel>>

export function usePlayerDialogModel(props: { readonly userId: number }) {
  const account = useAccount()
  const card = useCard(() => props.userId)
  const { profile } = card

  const actionError = ref('')
  const busy = ref(false)
  const { copied: passportCopied, copy, forget: forgetCopied } = useCopied()
  const composing = ref(false)
  const friendSent = ref(false)
  const friendMessage = ref('')
  const confirmBlock = ref(false)
  const subjects = useLatest()

  const isMe = computed(() => !!profile.value && profile.value.player.id === account.currentUser?.id)
  const stewardClubs = computed(() =>
    account.currentUser && !isMe.value && profile.value && !profile.value.blocked ? account.stewardClubs : [],
  )

  // An action that was begun for one player must not be finished for the next.
  watch(
    () => props.userId,
    () => {
      subjects.end()
      busy.value = false
      forgetCopied()
      composing.value = friendSent.value = confirmBlock.value = false
      actionError.value = friendMessage.value = ''
    },
  )

  /** Runs an action and sets `busy`. Ignores its failure if the card shows another player by then. */
  async function alone<T>(action: (own: AbortSignal) => Promise<T>): Promise<T | undefined> {
    const own = subjects.begin()
    busy.value = true
    actionError.value = ''
    try {
      return await action(own)
    } catch (failure) {
      if (!own.aborted) throw failure
    } finally {
      if (!own.aborted) busy.value = false
    }
  }

  async function copyPassportId() {
    const passportId = profile.value?.player.passport_id
    if (!passportId) return
    actionError.value = ''
    await copy(String(passportId)).catch(() => (actionError.value = '复制失败，请重试'))
  }

  async function sendFriendRequest() {
    if (busy.value) return
    try {
      await alone(async (own) => {
        await api.sendFriendRequest(props.userId, { message: friendMessage.value.trim(), source: 'room' })
        if (own.aborted) return
        friendSent.value = true
        composing.value = false
      })
    } catch (failure) {
      actionError.value = failureText(failure, '发送失败')
    }
  }

  async function setBlocked(blocked: boolean) {
    const { userId } = props
    await alone(async () => {
      await (blocked ? api.blockUser({ userId }) : api.unblockUser(userId))
      // After `alone`, this would also run if the request fails once the card shows another player.
      changeResource('player-card', [userId], (card) => ({ ...card, blocked }))
    })
  }

  async function toggleBlock() {
    if (busy.value) return
    // The confirmation must only block, never unblock. If the reply to the first try was lost, the card may already say
    // "blocked", and a second try that toggled would unblock the player.
    if (confirmBlock.value) {
      if (!profile.value) throw new Error('操作失败')
      if (!profile.value.blocked) await setBlocked(true)
      return
    }
    if (!profile.value) return
    try {
      await setBlocked(!profile.value.blocked)
    } catch (failure) {
      actionError.value = failureText(failure, '操作失败')
    }
  }

  /** Opens a conversation with the player as a club's steward. Returns true if it is open and the card should close. */
  async function startStewardChat(clubId: number): Promise<boolean> {
    const findClub = () => stewardClubs.value.find(({ id }) => id === clubId)
    const club = findClub()
    if (!club || busy.value) return false
    try {
      const opened = await alone(async (own) => {
        const valid = () => !own.aborted && !!findClub()
        const conversationId = await openStewardConversation(club, props.userId, valid)
        if (!conversationId || !valid()) return false
        await bridge().social.open({
          view: 'messages',
          conversationId,
          conversationKind: 'club_service',
          accountEpoch: accountEpoch.value,
          focusComposer: true,
        })
        return valid()
      })
      return opened ?? false
    } catch (failure) {
      actionError.value = failureText(failure, '打开管家会话失败')
      return false
    }
  }

  return {
    ...card,
    actionError,
    passportCopied,
    isMe,
    stewardClubs,
    composing,
    friendSent,
    busy,
    friendMessage,
    confirmBlock,
    copyPassportId,
    points,
    hours,
    sendFriendRequest,
    toggleBlock,
    startStewardChat,
  }
}
