import type { ServerFrame } from '@vostrala/ws-protocol'
import { computed, onScopeDispose, reactive, ref } from 'vue'
import { api } from '../../core/api'
import { accountState, refreshResources, useLatest } from '../../core/data'
import { inTime } from '../../core/request'
import { useResource } from '../../core/resources'
import { onSocketMessage } from '../../core/socket'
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

  const next = computed(() => rewardNotices(data.value).find(({ key }) => !acknowledged.value.has(key)))
  const latest = useLatest()
  const busy = ref(false)

  /**
   * Settles once the server knows that the user has seen the notice, with whether anybody still waits for that. It may
   * not be told: at worst the server announces the gift once more at the next start.
   */
  async function acknowledge({ key, ack }: RewardNotice): Promise<boolean> {
    const step = latest.begin()
    busy.value = true
    await inTime(api.playerAcknowledgeLoginMembershipRewards(ack), LONGEST_WAIT_MS).catch(() => {})
    busy.value = false
    if (step.aborted) return false
    acknowledged.value.add(key)
    void refetch()
    return true
  }

  return reactive({ next, busy, acknowledge })
}
