import { computed, ref } from 'vue'
import { loginWithCode, loginWithPassword } from '../core/api/sign-in'
import { isPhoneOrEmail } from './login-code'

export type LoginMode = 'code' | 'password' | 'totp'

/** The fields of the sign-in form, and the login request that is made from them. */
export function useLoginFields() {
  const mode = ref<LoginMode>('code')
  const account = ref('')
  const code = ref('')
  const passwordAccount = ref('')
  const password = ref('')

  const complete = computed(() => {
    if (mode.value === 'password') return passwordAccount.value !== '' && password.value.length >= 6
    if (mode.value === 'totp') return account.value !== '' && /^\d{6}$/.test(code.value)
    return isPhoneOrEmail(account.value) && code.value.length >= 4
  })

  function login(captchaToken?: string) {
    if (mode.value === 'password')
      return loginWithPassword(passwordAccount.value, password.value, captchaToken)
    const method = mode.value === 'totp' ? 'totp' : undefined
    return loginWithCode(account.value, code.value, captchaToken, method)
  }

  return { mode, account, code, passwordAccount, password, complete, login }
}
