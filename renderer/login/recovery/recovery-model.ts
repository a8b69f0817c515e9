import type { createLoginApi } from '@vostrala/api'
import type { RecoveryStart } from '@vostrala/api/records/account'
import { computed, reactive, ref, shallowRef } from 'vue'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { failureText } from '../../ui'

export type RecoveryCalls = Pick<ReturnType<typeof createLoginApi>, 'startRecovery' | 'completeRecovery'>

/** Binds a new authenticator with a recovery code. This doesn't sign the user in. */
export function useRecoveryModel(api: RecoveryCalls, captchaToken: () => Promise<string | undefined>) {
  const open = ref(false)
  const account = ref('')
  const recoveryCode = ref('')
  const code = ref('')
  const started = shallowRef<RecoveryStart>()
  const newCodes = ref<string[]>([])
  const busy = ref(false)
  const error = ref('')

  const step = computed(() => {
    if (newCodes.value.length) return 'done'
    return started.value ? 'bind' : 'identify'
  })

  async function identify() {
    const token = await captchaToken()
    const body = { account: account.value, code: recoveryCode.value, captcha_token: token }
    started.value = await api.startRecovery(body)
    recoveryCode.value = ''
  }

  async function bind(recovery: RecoveryStart) {
    const body = { recovery_token: recovery.recovery_token, code: code.value }
    newCodes.value = (await api.completeRecovery(body)).recovery_codes
    started.value = undefined
  }

  async function submit() {
    if (busy.value) return
    busy.value = true
    error.value = ''
    try {
      await (started.value ? bind(started.value) : identify())
    } catch (failure) {
      // If no answer came, the authenticator may already be bound. Only a signed-in client could ask the server about
      // it, so the text tells the user to try it.
      const unclear = started.value && isOutcomeUnknown(failure)
      error.value = unclear
        ? '没有收到结果，新的验证器可能已经绑定。请先用它登录试试，不行再提交一次'
        : failureText(failure, '恢复失败')
    } finally {
      busy.value = false
    }
  }

  /** Closes the dialog. `account` is kept for the next time. */
  function close() {
    if (busy.value) return
    open.value = false
    started.value = undefined
    newCodes.value = []
    recoveryCode.value = ''
    code.value = ''
    error.value = ''
  }

  return reactive({ open, account, recoveryCode, code, started, newCodes, busy, error, step, submit, close })
}
