import { reactive, ref, shallowRef, watch } from 'vue'
import { refreshResources } from '../../core/data'
import { failureText } from '../../ui'

/**
 * A dialog with one small form that changes how the account is reached. Every opening starts empty, and answers to
 * what an earlier opening has asked for neither fill nor close it.
 */
export function useFormDialog<Form extends object>(empty: () => Form) {
  const isOpen = ref(false)
  const form = shallowRef(reactive(empty()))
  const busy = ref(false)
  const error = ref('')
  const sending = ref(false)
  const hint = ref('')

  function reset() {
    form.value = reactive(empty())
    error.value = ''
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
    try {
      const sent = await send()
      if (own === form.value) hint.value = sent
    } catch (failure) {
      if (own !== form.value) return
      hint.value = ''
      error.value = failureText(failure, '验证码发送失败')
    } finally {
      sending.value = false
    }
  }

  async function submit(send: () => Promise<unknown>) {
    if (busy.value) return
    const own = form.value
    busy.value = true
    error.value = ''
    try {
      await send()
      if (own === form.value) isOpen.value = false
      await refreshResources(['identities'])
    } catch (failure) {
      if (own === form.value) error.value = failureText(failure, '操作失败')
    } finally {
      busy.value = false
      // The question who the user is may have been answered by binding an authenticator, whatever came of the request.
      void refreshResources(['mfa'])
    }
  }

  return { isOpen, form, busy, error, sending, hint, sendCode, submit }
}
