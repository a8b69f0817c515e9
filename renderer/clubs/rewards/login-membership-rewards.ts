import type { ServerFrame } from '@vostrala/ws-protocol'
import { computed, onScopeDispose, reactive, ref, watch } from 'vue'
import { api } from '../../core/api'
import { accountState, refreshResources, useLatest } from '../../core/data'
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

/** The dialog came unasked: it may not hold the user up for as long as a request can take. */
const LONGEST_WAIT_MS = 5000

/** The keys of what the user has seen. The server's next list may be from before that. */
const acknowledged = accountState(() => new Set<string>())

/** What the server has given unasked and the user hasn't seen yet, one gift at a time. */
export function useLoginMembershipRewards() {
  const { data, refetch } = useResource('login-membership-rewards', [], { quiet: true })
  const refresh = () => void refreshResources(['login-membership-rewards'])
  onScopeDispose(onSocketMessage((frame) => mayGrant(frame) && refresh()))

  const current = computed(() => rewardNotices(data.value).find(({ key }) => !acknowledged.value.has(key)))
  const latest = useLatest()
  const busy = ref(false)
  const error = ref('')
  watch(
    () => current.value?.key,
    () => (error.value = ''),
  )

  /**
   * Gives the notice once the server knows that the user has seen it. Who has read that this failed and asks again is
   * let go all the same: at worst the server announces the gift once more at the next start.
   */
  async function dismiss(): Promise<RewardNotice | undefined> {
    const notice = current.value
    if (!notice || busy.value) return
    const step = latest.begin()
    const insists = error.value !== ''
    busy.value = true
    error.value = ''
    try {
      const told = inTime(api.playerAcknowledgeLoginMembershipRewards(notice.ack), LONGEST_WAIT_MS)
      if (insists) told.catch(() => {})
      else await told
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
