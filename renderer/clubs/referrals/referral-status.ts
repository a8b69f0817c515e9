import type { ReferralStatus } from '@vostrala/api/records/rewards'
import { computed, reactive, ref } from 'vue'
import { api } from '../../core/api'
import { accountEpoch, featureFlags, onAccountReset, refreshResources, useResource } from '../../core/data'
import { inTime } from '../../core/request'
import { repeatWhile } from '../attention'

/** The server's clock minus this machine's, in milliseconds: a wrong local clock must not move the deadline. */
const referralClockOffset = ref(0)

/** The claim dialog, which `ReferralPrompt` hosts, is open. */
export const referralDialogOpen = ref(false)

/** `ReferralNudge` asks whether a friend invited the user. */
export const referralNudged = ref(false)

onAccountReset(() => {
  referralClockOffset.value = 0
  referralDialogOpen.value = false
  referralNudged.value = false
})

export function referralRemainingText(deadline: string | null | undefined, now: number): string {
  const minutes = Math.ceil((Date.parse(deadline ?? '') - now) / 60_000)
  return minutes > 0
    ? `还可填写 ${Math.floor(minutes / 60)} 小时 ${minutes % 60} 分钟`
    : '邀请码填写期限已结束'
}

async function fetchStatus(): Promise<ReferralStatus> {
  const epoch = accountEpoch.value
  const status = await api.playerReferralStatus()
  if (epoch === accountEpoch.value) referralClockOffset.value = Date.parse(status.server_now) - Date.now()
  return status
}

// Both lock the claim dialog while they run.
const referralAPI = {
  preview: (code: string) => inTime(api.playerReferralPreview({ code })),

  async bind(code: string, policyVersion: string | number) {
    const epoch = accountEpoch.value
    const answer = await inTime(api.playerReferralBind({ code, policy_version: policyVersion }))
    if (epoch !== accountEpoch.value) throw new Error('账号已切换')
    const refreshed = refreshResources(['referral-status', 'club-detail', 'clubs'])
    await Promise.all([api.refreshMeAfterPurchase(), inTime(refreshed).catch(() => {})])
    return answer
  },
}
export type ReferralAPI = typeof referralAPI

/** The server's time, which ticks while `isNeeded` holds. */
export function useServerTime(isNeeded: () => boolean) {
  const localTime = ref(Date.now())
  repeatWhile(isNeeded, () => (localTime.value = Date.now()), 1000)
  return computed(() => localTime.value + referralClockOffset.value)
}

/** Whether the account may still enter a friend's code, and for how long. */
export function useReferralStatus() {
  const query = reactive(
    useResource(
      'referral-status',
      [],
      fetchStatus,
      () => null,
      () => featureFlags.club_referrals,
    ),
  )
  // Almost every account is past its window: nothing ticks for those.
  const serverTime = useServerTime(() => query.data?.can_fill ?? false)

  const canFill = computed(() => {
    const { can_fill, expires_at } = query.data ?? {}
    return (
      featureFlags.club_referrals && !!can_fill && !!expires_at && serverTime.value < Date.parse(expires_at)
    )
  })
  const remaining = computed(() => referralRemainingText(query.data?.expires_at, serverTime.value))
  return { query, canFill, remaining, referralAPI }
}
