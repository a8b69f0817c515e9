/*
 * Loads one content reward, lets its owner claim it and copies its content. The shown reward is
 * the claim's own answer if there is one, otherwise the loaded one. Changing the club, reward or
 * account ends a running claim and clears its traces. An alarm loads the reward again when its
 * claim time runs out.
 */
import type { ContentReward } from '@vostrala/api/records/clubs'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { accountEpoch, accountSignal, featureFlags, useLatest } from '../../core/data'
import { useResource } from '../../core/resources'
import { failureText } from '../../ui'
import { useChat } from '../store'
import { useAlarm } from './server-clock'

export function useContentReward(props: {
  clubId: number
  rewardId: number
  active: boolean
  owner: boolean
}) {
  const enabled = computed(
    () => props.active && props.owner && featureFlags.club_checkins && props.clubId > 0 && props.rewardId > 0,
  )
  const query = reactive(
    useResource('club-checkin/reward', () => [props.clubId, props.rewardId], { enabled }),
  )
  const claimed = shallowRef<ContentReward | null>(null)
  const claiming = ref(false)
  const copied = ref(false)
  const error = ref('')

  const claims = useLatest()

  const reward = computed(() => claimed.value ?? query.data?.reward ?? null)
  const canClaim = computed(() => !claiming.value && enabled.value && reward.value?.state === 'pending')
  const refetch = () => void query.refetch()

  watch(
    [() => props.clubId, () => props.rewardId, accountEpoch],
    () => {
      claims.end()
      // This must happen at once, hence the `sync` flush. With a delayed one, a claim's answer
      // could arrive between the change and the reset and appear under the next reward.
      claimed.value = null
      claiming.value = copied.value = false
      error.value = ''
    },
    { flush: 'sync' },
  )

  // If the reward is issued after all, the claim has worked and only its reply was lost. Its error is removed then.
  watch(
    () => reward.value?.state,
    (state) => state === 'issued' && (error.value = ''),
  )

  const deadline = useAlarm()
  watch(
    [enabled, () => reward.value?.claim_ends_at],
    ([on, endsAt]) => {
      deadline.clear()
      // A missing date gives NaN, for which `left > 0` is false, so no alarm is set.
      const left = Date.parse(endsAt ?? '') - Date.now()
      if (on && left > 0) deadline.set(left + 50, refetch)
    },
    { immediate: true },
  )

  async function claim() {
    if (!canClaim.value) return
    const own = claims.begin()
    const account = accountSignal()
    claiming.value = true
    error.value = ''
    try {
      const answer = await api.claimContentReward(props.clubId, props.rewardId)
      // After a change of account, nothing of this answer may reach the new account's chat.
      if (account.aborted) return
      // An ended claim no longer sets the reward, but its messages are still merged below.
      if (!own.aborted) claimed.value = answer.reward
      // The conversation needs these messages even if the dialog has been closed.
      const chat = useChat()
      for (const message of answer.messages) {
        chat.merge(message.conversation_id, [message])
        chat.bumpConversation(message.conversation_id, message)
      }
    } catch (failure) {
      if (own.aborted) return
      error.value = failureText(failure, '领取失败，请重试')
      // The claim may have worked although its reply failed. Loading the reward again shows which
      // is true.
      refetch()
    }
    // An ended claim leaves the flag alone, because it may already belong to a newer claim.
    if (!own.aborted) claiming.value = false
  }

  async function copy() {
    if (!reward.value?.content) return
    error.value = ''
    try {
      await bridge().app.copyText(reward.value.content)
      copied.value = true
    } catch {
      copied.value = false
      error.value = '复制失败，请选中内容后复制'
    }
  }

  return reactive({ query, reward, claiming, canClaim, copied, error, claim, copy, refetch })
}
