import { computed, ref, type Ref } from 'vue'
import { sendLoginCode } from '../core/api/sign-in'
import { failureText, useCountdown } from '../ui'

const RESEND_MS = 60_000

export const isPhoneOrEmail = (text: string) => /^(1[3-9]\d{9}|[^\s@]+@[^\s@]+\.[^\s@]+)$/.test(text)

/** Sends a verification code to a phone number or an e-mail address, at most once a minute. */
export function useLoginCode(
  account: Readonly<Ref<string>>,
  error: Ref<string>,
  captchaToken: () => Promise<string | undefined>,
) {
  const sending = ref(false)
  const hint = ref('')
  const { seconds: wait, start: startWait } = useCountdown()
  const canSend = computed(() => isPhoneOrEmail(account.value) && !sending.value && wait.value === 0)

  async function send() {
    if (!canSend.value) return
    sending.value = true
    error.value = ''
    hint.value = ''
    try {
      const token = await captchaToken()
      const { debug_code: code } = await sendLoginCode(account.value, token)
      hint.value = code ? `测试环境验证码：${code}` : '验证码已发送，请查收'
      startWait(RESEND_MS)
    } catch (failure) {
      error.value = failureText(failure, '验证码发送失败')
    } finally {
      sending.value = false
    }
  }

  return { sending, hint, wait, canSend, send }
}
