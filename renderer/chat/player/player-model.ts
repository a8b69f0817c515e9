import { computed, onScopeDispose, ref, watch, watchEffect, type ShallowUnwrapRef } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { accountEpoch, featureFlags, useAccount, useLatest } from '../../core/data'
import { changeResource, useResource } from '../../core/resources'
import { points } from '../../people'
import { failureText, useCopied } from '../../ui'
import { openStewardConversation } from '../store'

/** A card that arrives sooner never shows its skeleton. */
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

  // What was begun for one player must not be finished on the next.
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

  /** Whatever becomes of an action for a player who isn't shown any more, it says nothing on this card. */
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
      // Not after `alone`, which keeps the failure of an action to itself once the card is gone.
      changeResource('player-card', [userId], (card) => ({ ...card, blocked }))
    })
  }

  async function toggleBlock() {
    if (busy.value) return
    // The confirmation only ever blocks. After a lost reply the card may say "blocked" already, and a second try
    // that toggled would let the player back in.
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

  /** True when the conversation is open and the card should close. */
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
