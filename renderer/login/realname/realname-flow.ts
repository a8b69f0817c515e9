/*
 * Keeps the state of a real-name verification and the form that starts it. Every server call goes
 * through `run`, which admits one at a time, hands the reply to `apply`, and plans the next check
 * while the verification is active or a pass hasn't been passed on yet. Name, ID number and
 * consent live in the form refs, and are erased once they can't be corrected any more or the owner
 * goes away.
 */
import type { RealnameVerification } from '@vostrala/api/records/account'
import { computed, onMounted, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import type { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { reasonText } from '../../core/reason-text'
import { failureText } from '../../ui'

const POLL_MS = 6000
/** The version that only compares name and ID number. All other versions lead to a face check. */
const TWO_FACTOR = 'two-factor-v1'

export type RealnameFlow = ReturnType<typeof useRealnameFlow>

/** One real-name verification. Its state comes from the server. */
export function useRealnameFlow(calls: typeof api.realnameApi, onPassed: () => Promise<unknown>) {
  // A placeholder until the first reply. `received` tells it apart from a real record with the
  // status 'none', which would allow a start.
  const verification = shallowRef<RealnameVerification>({ id: 0, status: 'none' })
  const received = ref(false)
  const name = ref('')
  const idNumber = ref('')
  const consent = ref(false)
  const busy = ref(false)
  const loading = ref(true)
  const error = ref('')
  // True once `onPassed` has succeeded, which can be later than the status 'passed'.
  let passed = false
  const dialog = useLatest().begin()
  let timer: ReturnType<typeof setTimeout> | undefined

  const status = computed(() => verification.value.status)
  // A record without a version counts as a face check.
  const twoFactor = computed(() => verification.value.consent_version === TWO_FACTOR)
  const active = computed(() => status.value === 'initializing' || status.value === 'pending')
  /** Whether to show the QR code. The user then continues on the phone. */
  const scannable = computed(
    () => active.value && (!twoFactor.value || Boolean(verification.value.verification_url)),
  )
  const canStart = computed(() => received.value && !active.value && status.value !== 'passed')
  const statusText = computed(() => {
    if (!received.value) return ''
    const { verification_url: url, failure_reason: reason } = verification.value
    const texts = {
      none: twoFactor.value
        ? '填写真实姓名和身份证号，提交后查看核验结果。'
        : '填写身份信息后，由本人通过支付宝刷脸',
      initializing: twoFactor.value ? '正在核验，请稍候' : '正在创建认证，请稍候',
      pending: url ? '请用支付宝扫码，由本人完成人脸认证' : '正在核验，请稍候',
      passed: '已完成实名认证',
      failed: reasonText(reason, '认证未通过，请重新认证'),
      expired: '认证已过期，请重新发起',
      cancelled: '认证已取消，可以重新发起',
    }
    return texts[status.value]
  })

  function forgetPerson() {
    name.value = ''
    idNumber.value = ''
    consent.value = false
  }

  async function apply(next: RealnameVerification) {
    if (dialog.aborted) return
    // Compared before the new record is stored, since afterwards both versions would be the same.
    // Consent to other conditions doesn't carry over.
    if (next.consent_version !== verification.value.consent_version) consent.value = false
    verification.value = next
    received.value = true
    // After a failed comparison the user can correct a typing error. In all other cases the personal data is deleted.
    const correctable = next.status === 'none' || (twoFactor.value && next.status === 'failed')
    if (!correctable) forgetPerson()
    if (next.status !== 'passed' || passed) return
    // If this rejects, `passed` stays false and `run` shows the error and plans another check, so
    // the account is told again after 6 s.
    await onPassed()
    passed = true
  }

  async function run(call: () => Promise<RealnameVerification>) {
    // A call made while another is running is dropped, not queued.
    if (busy.value || dialog.aborted) return
    // The reply plans its own check, so the one already planned must go, or two chains of polls
    // would run.
    clearTimeout(timer)
    busy.value = true
    error.value = ''
    try {
      await apply(await call())
    } catch (failure) {
      // The last known status is kept, so an active verification goes on being polled after a
      // failure. If the very first request fails, nothing is active and no retry is planned.
      error.value = failureText(failure, '暂时无法连接，请稍后重试')
    }
    if (dialog.aborted) return
    busy.value = false
    loading.value = false
    if (active.value || (status.value === 'passed' && !passed)) timer = setTimeout(check, POLL_MS)
  }

  // Only 'pending' is refreshed by id. In the other states, 'initializing' included, the current
  // record is fetched.
  const check = () =>
    run(() => (status.value === 'pending' ? calls.refresh(verification.value.id) : calls.get()))

  const cancel = () => run(() => calls.cancel(verification.value.id))

  async function start() {
    if (!canStart.value) return
    const person = name.value.trim()
    // Normalises a copy and leaves the field alone: ' 11010519491231002x ' is sent as
    // '11010519491231002X'.
    const id = idNumber.value.trim().toUpperCase()
    // Checks the form of the number, 17 digits and a digit or X, but not its check digit.
    if (!consent.value || person.length < 2 || !/^\d{17}[\dX]$/.test(id)) {
      error.value = '请填写真实姓名、18 位身份证号，并同意信息处理说明'
      return
    }
    const version = twoFactor.value ? TWO_FACTOR : undefined
    const request = { name: person, id_number: id, consent: true, consent_version: version }
    await run(() => calls.start(request, verification.value.id))
  }

  onMounted(check)
  onScopeDispose(() => {
    clearTimeout(timer)
    forgetPerson()
  })
  return reactive({
    verification,
    name,
    idNumber,
    consent,
    busy,
    loading,
    error,
    twoFactor,
    active,
    scannable,
    canStart,
    statusText,
    start,
    check,
    cancel,
  })
}
