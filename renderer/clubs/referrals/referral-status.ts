import { computed, reactive, ref } from 'vue'
import { api } from '../../core/api'
import { accountState, featureFlags } from '../../core/data'
import { cachedRef, useResource } from '../../core/resources'
import { repeatWhile } from './repeat-while'

/** Whether the dialog for a friend's code is open. `ReferralPrompt` contains this dialog. */
export const referralDialogOpen = accountState(() => false)

/** Whether `ReferralNudge` is shown, which asks if a friend invited the user. */
export const referralNudged = accountState(() => false)

export function referralRemainingText(deadline: string | null | undefined, now: number): string {
  const minutes = Math.ceil((Date.parse(deadline ?? '') - now) / 60_000)
  return minutes > 0
    ? `还可填写 ${Math.floor(minutes / 60)} 小时 ${minutes % 60} 分钟`
    : '邀请码填写期限已结束'
}

const referralAPI = {
  preview: (code: string) => api.playerReferralPreview({ code }),
  bind: (code: string, policyVersion: string | number) =>
    api.playerReferralBind({ code, policy_version: policyVersion }),
}
export type ReferralAPI = typeof referralAPI

/** Returns the server's time, which is updated every second while `isNeeded` returns true. */
export function useServerTime(isNeeded: () => boolean) {
  const localTime = ref(Date.now())
  const status = cachedRef('referral-status', [])
  repeatWhile(isNeeded, () => (localTime.value = Date.now()), 1000)
  return computed(() => localTime.value + (status.value?.clockOffset ?? 0))
}

/** Whether the account may still enter a friend's code, and for how long. */
export function useReferralStatus() {
  const query = reactive(useResource('referral-status', [], { enabled: () => featureFlags.club_referrals }))
  // Very few accounts may still enter a code. The clock runs only for those.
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
