import type { ServerFrame } from '@vostrala/ws-protocol'
import { computed, onScopeDispose, reactive, ref, watch } from 'vue'
import { api } from '../../core/api'
import { accountState, useLatest } from '../../core/data'
import { useResource } from '../../core/resources'
import { onSocketMessage } from '../../core/socket'
import { failureText } from '../../ui'
import { rewardNotices, type RewardNotice } from './reward-notice'

const grantingDomains = ['ticket-status', 'ticket-ledger', 'ticket-batches', 'club-checkin', 'club-campaigns']

const mayGrant = (frame: ServerFrame): boolean =>
  frame.type === 'push.membership' ||
  (frame.type === 'push.resources' &&
    Array.isArray(frame.domains) &&
    frame.domains.some((domain) => grantingDomains.includes(domain)))

/** The keys of what the user has seen. The server's next list may be from before that. */
const acknowledged = accountState(() => new Set<string>())

/** What the server has given unasked and the user hasn't seen yet, one gift at a time. */
export function useLoginMembershipRewards() {
  const { data, refetch } = useResource('login-membership-rewards', [])
  onScopeDispose(onSocketMessage((frame) => mayGrant(frame) && void refetch()))

  const current = computed(() => rewardNotices(data.value).find(({ key }) => !acknowledged.value.has(key)))
  const latest = useLatest()
  const busy = ref(false)
  const error = ref('')
  watch(
    () => current.value?.key,
    () => (error.value = ''),
  )

  /** Gives the notice once the server knows that the user has seen it. */
  async function dismiss(): Promise<RewardNotice | undefined> {
    const notice = current.value
    if (!notice || busy.value) return
    const step = latest.begin()
    busy.value = true
    error.value = ''
    try {
      await api.playerAcknowledgeLoginMembershipRewards(notice.ack)
      if (step.aborted) return
      acknowledged.value.add(notice.key)
      void refetch()
      return notice
    } catch (failure) {
      if (!step.aborted) error.value = failureText(failure, '确认失败，请重试')
    } finally {
      busy.value = false
    }
  }

  return reactive({ current, busy, error, dismiss })
}
