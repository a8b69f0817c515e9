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

/** How long the dialog waits for the server's answer. It opened by itself, so the user must not wait long. */
const LONGEST_WAIT_MS = 5000

/** The keys of the gifts that the user has seen. The server's next list may still contain them. */
const acknowledged = accountState(() => new Set<string>())

/** Gifts from the server that the user hasn't seen yet, shown one at a time. */
export function useLoginMembershipRewards() {
  const { data, refetch } = useResource('login-membership-rewards', [], { quiet: true })
  const refresh = () => void refreshResources(['login-membership-rewards'])
  onScopeDispose(onSocketMessage((frame) => mayGrant(frame) && refresh()))

  const unread = computed(() => rewardNotices(data.value).filter(({ key }) => !acknowledged.value.has(key)))
  /** The gift that is shown. It stays when others arrive. */
  const current = computed<RewardNotice | undefined>(
    (last) => unread.value.find(({ key }) => key === last?.key) ?? unread.value[0],
  )
  const latest = useLatest()
  const busy = ref(false)

  /** Marks the gift as seen and returns it. Returns undefined if the dialog or the account has gone meanwhile. */
  async function dismiss(): Promise<RewardNotice | undefined> {
    const notice = current.value
    if (!notice || busy.value) return
    const step = latest.begin()
    busy.value = true
    // If this fails, the gift is only shown once more at the next start. The user needn't wait for that.
    await inTime(api.playerAcknowledgeLoginMembershipRewards(notice.ack), LONGEST_WAIT_MS).catch(() => {})
    busy.value = false
    if (step.aborted) return
    acknowledged.value.add(notice.key)
    void refetch()
    return notice
  }

  return reactive({ current, busy, dismiss })
}
