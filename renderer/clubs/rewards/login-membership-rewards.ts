import type { ServerFrame } from '@vostrala/ws-protocol'
import { computed, onScopeDispose, reactive, ref } from 'vue'
import { api } from '../../core/api'
import { accountEpoch } from '../../core/data'
import { inTime } from '../../core/request'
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

/** What the server has given unasked and the user hasn't seen yet, one gift at a time. */
export function useLoginMembershipRewards() {
  const epoch = accountEpoch.value
  const { data, refetch } = useResource('login-membership-rewards', [])
  onScopeDispose(onSocketMessage((frame) => mayGrant(frame) && void refetch()))

  const acknowledged = ref(new Set<string>())
  const current = computed(() =>
    epoch === accountEpoch.value
      ? rewardNotices(data.value).find(({ key }) => !acknowledged.value.has(key))
      : undefined,
  )
  const busy = ref(false)
  const error = ref('')

  /** Gives the notice once the server knows that the user has seen it. */
  async function dismiss(): Promise<RewardNotice | undefined> {
    const notice = current.value
    if (!notice || busy.value) return
    busy.value = true
    error.value = ''
    try {
      await inTime(api.playerAcknowledgeLoginMembershipRewards(notice.ack))
      if (epoch !== accountEpoch.value) return
      acknowledged.value.add(notice.key)
      void refetch()
      return notice
    } catch (failure) {
      if (epoch === accountEpoch.value) error.value = failureText(failure, '确认失败，请重试')
    } finally {
      busy.value = false
    }
  }

  return reactive({ current, busy, error, dismiss })
}
