/*
 * Keeps the state of a form that binds a friend's code in two steps. `submit` checks the code
 * while there is no preview and binds it once there is one; `edit` drops the preview and so leads
 * back to the first step. Both requests go through `run`, which shares `busy` and `error` between
 * them.
 */
import { ApiError } from '@vostrala/api/error'
import type { ReferralBinding, ReferralPreview, ReferralStatus } from '@vostrala/api/records/rewards'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { useLatest } from '../../core/data'
import { expectMembershipUntil } from '../../membership'
import { failureText } from '../../ui'
import { referralRemainingText, useServerTime, type ReferralAPI } from './referral-status'

interface Events {
  /**
   * Called with true before a request and with false after it, even when the answer is dropped.
   */
  busy: (busy: boolean) => void
  changed: (answer: { referral: ReferralBinding }) => void
}

/** The form for a friend's code. The server checks the code first; the user then sees the reward and binds the code. */
export function useReferralClaim(api: ReferralAPI, status: () => ReferralStatus, events: Events) {
  // Once known, a binding stays: a later status without a referral doesn't clear it.
  const binding = shallowRef<ReferralBinding>()
  watch(
    () => status().referral,
    (referral) => (binding.value = referral ?? binding.value),
    { immediate: true },
  )

  const code = ref('')
  const preview = shallowRef<ReferralPreview>()
  const busy = ref(false)
  const error = ref('')
  const latest = useLatest()

  // The clock ticks only until a binding is known.
  const serverTime = useServerTime(() => !binding.value)
  // A missing deadline counts as ended, and so does the exact moment of the deadline.
  const ended = computed(() => {
    const end = status().expires_at
    return !end || serverTime.value >= Date.parse(end)
  })
  const canSubmit = computed(() => !busy.value && !ended.value && code.value.trim() !== '')

  /** Runs one request at a time. An answer that comes after the form has closed is dropped. */
  async function run<T>(
    request: () => Promise<T>,
    succeed: (answer: T) => void,
    fail?: (failure: unknown) => void,
  ) {
    if (!canSubmit.value) return
    const step = latest.begin()
    busy.value = true
    error.value = ''
    events.busy(true)
    try {
      const answer = await request()
      if (!step.aborted) succeed(answer)
    } catch (failure) {
      if (step.aborted) return
      error.value = failureText(failure, '操作失败，请重试')
      fail?.(failure)
    } finally {
      busy.value = false
      events.busy(false)
    }
  }

  function check() {
    // ' ab12cd ' is sent as 'AB12CD'. The field takes over this form on success, so `confirm`
    // binds exactly the code that was checked.
    const entered = code.value.trim().toUpperCase()
    return run(
      () => api.preview(entered),
      (answer) => {
        code.value = entered
        preview.value = answer
      },
    )
  }

  function confirm() {
    // `submit` calls this only with a preview present. Its version tells the server which reward
    // the user has seen.
    const { version } = preview.value!
    return run(
      () => api.bind(code.value, version),
      (answer) => {
        const { club, rewards } = (binding.value = answer.referral)
        // Without an end date for the newcomer's reward, no membership is announced as arriving.
        const end = rewards.find(({ kind }) => kind === 'newcomer')?.access_until_after
        if (end) expectMembershipUntil(club.id, end)
        events.changed(answer)
      },
      // The reward has changed since the code was checked, so the code must be checked again.
      (failure) => {
        // `run` has already set the error, and `edit` leaves it alone, so the user still reads why
        // the code must be checked again.
        if (failure instanceof ApiError && failure.status === 409) edit()
      },
    )
  }

  const edit = () => void (preview.value = undefined)

  return reactive({
    binding,
    code,
    preview,
    busy,
    error,
    ended,
    remaining: computed(() => referralRemainingText(status().expires_at, serverTime.value)),
    canSubmit,
    check,
    submit: () => (preview.value ? confirm() : check()),
    edit,
  })
}
