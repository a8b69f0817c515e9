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

  const unread = computed(() => rewardNotices(data.value).filter(({ key }) => !acknowledged.value.has(key)))
  /** The one that is being read keeps its place when others come. */
  const current = computed<RewardNotice | undefined>(
    (last) => unread.value.find(({ key }) => key === last?.key) ?? unread.value[0],
  )
  const latest = useLatest()
  const busy = ref(false)

  /** Gives the notice that the user has read, if they still wait for what comes after it. */
  async function dismiss(): Promise<RewardNotice | undefined> {
    const notice = current.value
    if (!notice || busy.value) return
    const step = latest.begin()
    busy.value = true
    // A server that can't be told announces the gift once more at the next start; the user isn't held up for that.
    await inTime(api.playerAcknowledgeLoginMembershipRewards(notice.ack), LONGEST_WAIT_MS).catch(() => {})
    busy.value = false
    if (step.aborted) return
    acknowledged.value.add(notice.key)
    void refetch()
    return notice
  }

  return reactive({ current, busy, dismiss })
}
