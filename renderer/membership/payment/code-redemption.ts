import type { RedeemPreview, RedeemResult } from '@vostrala/api/records/commerce'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { findEffect, isRefusal } from '../../core/api/outcome'
import { useLatest } from '../../core/data'
import { formatDate, formatMoney } from '../../core/format'
import { fieldFailureText } from '../../core/reason-text'
import { expectMembership } from '../expected-membership'
import { extendedUntil, takeSnapshot, type MembershipSnapshot } from '../membership-snapshot'
import type { PaymentProps } from './payment-props'

/** Returns why the code can't be used for this club. Empty if it can. */
function objection(preview: RedeemPreview, clubId: number | null | undefined): string {
  if (preview.kind !== 'membership') return '请输入会员兑换码'
  if (!clubId) return '请先选择要订阅的俱乐部'
  if (!preview.needs_club)
    return preview.club_id === clubId ? '' : `此兑换码仅限「${preview.club_name}」使用，请前往对应俱乐部兑换`
  const club = preview.clubs.find(({ id }) => id === clubId)
  if (!club) return '此兑换码不能用于当前俱乐部'
  return club.eligible ? '' : `当前俱乐部会费高于兑换码面值 ${formatMoney(preview.max_price_cents)}，无法兑换`
}

/** Redeems a code. It can't be sent twice: after a lost reply, only the account shows whether it was used. */
async function spend(
  code: string,
  preview: RedeemPreview,
  before: MembershipSnapshot,
): Promise<RedeemResult> {
  const newEnd = async () => ((await api.refreshMeAfterPurchase()) && extendedUntil(before)) || null
  try {
    const result = await api.redeemCode({ code, clubID: preview.needs_club ? before.clubId : null })
    if (result.kind === 'membership') expectMembership(before)
    return result
  } catch (failure) {
    const until = isRefusal(failure) ? null : await findEffect(newEnd)
    if (!until) throw failure
    return { kind: 'membership', days: preview.value, access_until: until }
  }
}

export type CodeRedemption = ReturnType<typeof useCodeRedemption>

/** Lets the user redeem a membership code for the dialog's club. */
export function useCodeRedemption(
  props: PaymentProps,
  allowed: () => boolean,
  redeemed: (result: RedeemResult) => void,
) {
  const latest = useLatest()
  const code = ref(props.initialRedeemCode ?? '')
  const redeeming = ref(false)
  const error = ref('')
  const success = ref('')
  const locked = computed(() => redeeming.value || !allowed())
  const canSubmit = computed(() => !locked.value && code.value.trim() !== '')
  watch(code, () => (error.value = ''), { flush: 'sync' })

  /** A code whose redemption got no answer. The account may show the days later. */
  const unanswered = shallowRef<{ code: string; days: number; before: MembershipSnapshot }>()
  const arrivedUntil = computed(
    () => !locked.value && unanswered.value && extendedUntil(unanswered.value.before),
  )
  watch(arrivedUntil, (until) => {
    if (until) succeed({ kind: 'membership', days: unanswered.value!.days, access_until: until })
  })

  function succeed(result: RedeemResult) {
    unanswered.value = undefined
    success.value = `会员期已延长 ${result.days} 天，有效期至 ${formatDate(result.access_until)}`
    code.value = ''
    redeemed(result)
  }

  async function redeemMembershipCode() {
    if (!canSubmit.value) return
    const text = code.value.trim()
    const dialog = latest.begin()
    redeeming.value = true
    error.value = ''
    try {
      const preview = await api.previewRedeem(text)
      if (dialog.aborted) return
      error.value = objection(preview, props.clubId)
      if (error.value) return
      const before = takeSnapshot(props.clubId!)
      const result = await spend(text, preview, before).catch((failure: unknown) => {
        if (!isRefusal(failure)) unanswered.value = { code: text, days: preview.value, before }
        throw failure
      })
      if (dialog.aborted) return
      if (result.kind !== 'membership') throw new Error('兑换结果与会员权益不一致，请查看兑换记录')
      succeed(result)
    } catch (failure) {
      const message = fieldFailureText(failure, '兑换失败，请稍后重试')
      const last = unanswered.value
      // The code was valid at the first try. If it is refused now, that first try must have used it.
      const isOurs = isRefusal(failure) && failure.status !== 429 && last?.code === text
      if (isOurs) expectMembership(last.before)
      error.value = isOurs ? `${message}。刚才的兑换可能已经成功，请稍后查看会员是否到账。` : message
    } finally {
      redeeming.value = false
    }
  }

  return reactive({ code, redeeming, error, success, locked, canSubmit, redeemMembershipCode })
}
