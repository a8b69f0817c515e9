import { reactive, ref, shallowRef, watch } from 'vue'
import { accountSignal, refreshResources } from '../../core/data'
import { failureText, frameNotice } from '../../ui'

/**
 * A dialog with one small form that changes how the account is reached. It can be left while it is being sent, and
 * every opening starts anew: what an earlier one has asked for neither closes it nor speaks in it. That one's failure
 * is told outside, with what should have been changed.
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
  // On closing too: a password isn't kept for longer than its form is seen.
  watch(isOpen, reset, { flush: 'sync' })

  /** `send` resolves with what to say about the code that is on its way. */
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
    // The code that was sent before a refusal is still good.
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
      // After a refusal too: the user may have bound an authenticator in VerificationDialog, which opened for this.
      void refreshResources(['identities', 'mfa'])
    }
  }

  return { isOpen, form, busy, error, sending, hint, sendCode, submit }
}
