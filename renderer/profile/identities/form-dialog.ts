import { reactive, ref, shallowRef, watch } from 'vue'
import { accountSignal, refreshResources } from '../../core/data'
import { failureText, frameNotice } from '../../ui'

/**
 * A dialog with one small form that changes a way to sign in. The user can close the dialog while the form is being
 * sent. Each time it opens, the form is empty, and an earlier request neither closes it nor shows anything in it. If
 * that request fails, a notice outside the dialog says so and names the `subject`.
 */
export function useFormDialog<Form extends object>(subject: string, empty: () => Form) {
  const isOpen = ref(false)
  const form = shallowRef(reactive(empty()))
  const busy = ref(false)
  const error = ref('')
  const sending = ref(false)
  const hint = ref('')

  function reset() {
    form.value = reactive(empty())
    error.value = ''
    sending.value = false
    hint.value = ''
  }
  // The form is also cleared when the dialog closes, so that a password isn't kept longer than needed.
  watch(isOpen, reset, { flush: 'sync' })

  /** Requests a code. `send` resolves with the hint that is shown after the code has been sent. */
  async function sendCode(send: () => Promise<string>) {
    if (sending.value) return
    const own = form.value
    sending.value = true
    error.value = ''
    const outcome = await send().then(
      (sent) => ({ sent, failed: '' }),
      (failure) => ({ sent: '', failed: failureText(failure, '验证码发送失败') }),
    )
    if (own !== form.value) return
    sending.value = false
    // After a refusal, the last hint stays, because the code that was sent before is still valid.
    if (outcome.sent) hint.value = outcome.sent
    error.value ||= outcome.failed
  }

  async function submit(send: () => Promise<unknown>) {
    if (busy.value) return
    const own = form.value
    const account = accountSignal()
    busy.value = true
    error.value = ''
    frameNotice.withdraw(subject)
    try {
      await send()
      if (own === form.value) isOpen.value = false
    } catch (failure) {
      const reason = failureText(failure, '操作失败')
      if (own === form.value) error.value = reason
      else if (!account.aborted) frameNotice.show(`${subject}：${reason}`, { about: subject })
    } finally {
      busy.value = false
      // Reloads after a failure, too: the request may have opened `VerificationDialog`, which can bind authenticators.
      void refreshResources(['identities', 'mfa'])
    }
  }

  return { isOpen, form, busy, error, sending, hint, sendCode, submit }
}
