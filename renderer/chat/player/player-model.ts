import type { PlayerCard } from '@vostrala/api/records/social'
import { computed, onScopeDispose, ref, watch, watchEffect } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { accountEpoch, cachedRef, featureFlags, useAccount, useResource } from '../../core/data'
import { inTime } from '../../core/request'
import { addFriend, points } from '../../people'
import { failureText } from '../../ui'
import { openStewardConversation } from '../store'

/** A card that arrives sooner never shows its skeleton. */
const SKELETON_AFTER_MS = 220
const COPIED_MS = 2000

const hours = (minutes: number) => (minutes < 60 ? `${minutes} 分钟` : `${Math.floor(minutes / 60)} 小时`)

function useCard(userId: () => number) {
  const showRatings = computed(() => featureFlags.reputation)
  const card = useResource(
    'player-card',
    () => [userId()],
    ({ params: [id] }) => api.getPlayer(id),
    () => null,
  )
  const ratings = useResource(
    'player-card',
    () => [userId(), 'ratings'],
    ({ params: [id] }) => api.getPlayerRatings(id),
    () => null,
    showRatings,
  )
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
      ...new Map(profile.value?.medal_displays?.map((medal) => [medal.medal_id, medal])).values(),
    ]),
  }
}

export function usePlayerDialogModel(props: { readonly userId: number }) {
  const account = useAccount()
  const card = useCard(() => props.userId)
  const { profile } = card

  const actionError = ref('')
  const busy = ref(false)
  const passportCopied = ref(false)
  const composing = ref(false)
  const friendSent = ref(false)
  const friendMessage = ref('')
  const confirmBlock = ref(false)
  let copiedTimer: ReturnType<typeof setTimeout> | undefined
  let mounted = true

  const isMe = computed(() => !!profile.value && profile.value.player.id === account.currentUser?.id)
  const stewardClubs = computed(() =>
    account.currentUser && !isMe.value && profile.value && !profile.value.blocked ? account.stewardClubs : [],
  )

  // What was begun for one player must not be finished on the next.
  watch(
    () => props.userId,
    () => {
      passportCopied.value = composing.value = friendSent.value = confirmBlock.value = false
      actionError.value = friendMessage.value = ''
    },
  )
  onScopeDispose(() => {
    mounted = false
    clearTimeout(copiedTimer)
  })

  async function alone<T>(action: () => Promise<T>): Promise<T> {
    busy.value = true
    actionError.value = ''
    try {
      return await action()
    } finally {
      busy.value = false
    }
  }

  async function copyPassportId() {
    const passportId = profile.value?.player.passport_id
    if (!passportId) return
    actionError.value = ''
    try {
      await bridge().app.copyText(String(passportId))
    } catch {
      actionError.value = '复制失败，请重试'
      return
    }
    clearTimeout(copiedTimer)
    passportCopied.value = true
    if (mounted) copiedTimer = setTimeout(() => (passportCopied.value = false), COPIED_MS)
  }

  async function sendFriendRequest() {
    if (busy.value) return
    try {
      await alone(() => addFriend(props.userId, { message: friendMessage.value.trim(), source: 'room' }))
      friendSent.value = true
      composing.value = false
    } catch (failure) {
      actionError.value = failureText(failure, '发送失败')
    }
  }

  async function setBlocked(blocked: boolean) {
    const { userId } = props
    await alone(() => inTime<unknown>(blocked ? api.blockUser({ userId }) : api.unblockUser(userId)))
    const cached = cachedRef<PlayerCard | null>('player-card', () => null, [userId])
    if (cached.value) cached.value = { ...cached.value, blocked }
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
    const { userId } = props
    const me = account.currentUser?.id
    const epoch = accountEpoch.value
    const valid = () =>
      mounted &&
      epoch === accountEpoch.value &&
      userId === props.userId &&
      me === account.currentUser?.id &&
      !!findClub()
    try {
      return await alone(async () => {
        const conversationId = await openStewardConversation(club, userId, valid)
        if (!conversationId || !valid()) return false
        await bridge().social.open({
          view: 'messages',
          conversationId,
          conversationKind: 'club_service',
          accountEpoch: epoch,
          focusComposer: true,
        })
        return valid()
      })
    } catch (failure) {
      if (valid()) actionError.value = failureText(failure, '打开管家会话失败')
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
