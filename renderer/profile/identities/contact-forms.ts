/*
 * Holds the state and actions of the forms for phone number, email address and password. Each one
 * builds on its own `useFormDialog`, which empties the form on opening and closing, blocks a
 * second submission and collects errors. The functions here add the checks made before a request
 * and choose which request is sent.
 */
import type { Identities } from '@vostrala/api/records/account'
import { computed, type Ref } from 'vue'
import { api } from '../../core/api'
import { featureFlags } from '../../core/data'
import { useSession } from '../../core/session'
import { useFormDialog } from './form-dialog'

/**
 * Eleven digits without spaces or a country code: 13900001234 passes, 139 doesn't.
 */
const PHONE = /^1[3-9]\d{9}$/
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

export function usePhoneForm() {
  const { currentUser } = useSession()
  const dialog = useFormDialog('手机号', () => ({ phone: '', code: '', oldCode: '' }))
  // `form` is a ref whose object is replaced on each reset. Read `form.value` anew in each action,
  // because an object kept from earlier may belong to a closed form.
  const { form } = dialog
  const phoneMode = computed(() => (currentUser.value?.phone ? 'rebind' : 'bind'))

  async function sendPhoneCode() {
    const { phone } = form.value
    // `sendCode` checks this as well, but the format check below comes first and would otherwise
    // show an error while a code is being requested.
    if (dialog.sending.value) return
    if (!PHONE.test(phone)) {
      dialog.error.value = '请先填写正确的手机号'
      return
    }
    await dialog.sendCode(async () => {
      // If the reply carries the code itself, the hint shows it.
      const { debug_code: code } = await api.sendSmsCode(phone, 'bind')
      return code ? `测试环境验证码：${code}` : '验证码已发送'
    })
  }

  function submitPhone() {
    const { phone, code, oldCode } = form.value
    // `submit` turns a failure into an error text, so the returned promise also resolves after a
    // refusal. `oldCode` is used just for replacing a number.
    return dialog.submit(async () => {
      if (phoneMode.value === 'bind') await api.bindPhone(phone, code)
      else await api.rebindPhone(oldCode, phone, code)
      // The reply has already updated the phone number. This reloads everything else that depends on it.
      void api.refreshMe().catch(() => {})
    })
  }

  return {
    phoneOpen: dialog.isOpen,
    phoneForm: form,
    phoneMode,
    phoneBusy: dialog.busy,
    phoneError: dialog.error,
    phoneSending: dialog.sending,
    phoneHint: dialog.hint,
    // The change of `isOpen` empties the form synchronously, before the dialog is rendered.
    openPhone: () => void (dialog.isOpen.value = true),
    sendPhoneCode,
    submitPhone,
  }
}

export function useEmailForm(identities: Readonly<Ref<Identities | null>>) {
  const dialog = useFormDialog('邮箱', () => ({ email: '', code: '' }))
  const { form } = dialog
  const bound = computed(() =>
    identities.value?.items.find((item) => item.provider === 'email' && item.bound),
  )

  async function sendEmailBindCode() {
    const { email } = form.value
    if (dialog.sending.value) return
    if (!EMAIL.test(email)) {
      dialog.error.value = '请先填写正确的邮箱地址'
      return
    }
    await dialog.sendCode(async () => {
      // The lifetime comes in seconds and is shown in whole minutes: 300 becomes 5.
      const { expires_in: seconds = 0 } = await api.sendEmailCode(email)
      return `验证码已发送，${Math.round(seconds / 60)} 分钟内有效。没收到的话看看垃圾邮件`
    })
    // After a refusal, `sendCode` keeps the last hint. It is removed, because "分钟内有效" would look like a new time limit.
    if (dialog.error.value) dialog.hint.value = ''
  }

  return {
    emailOpen: dialog.isOpen,
    emailForm: form,
    emailBound: computed(() => bound.value !== undefined),
    emailAddress: computed(() => bound.value?.nickname ?? ''),
    emailBusy: dialog.busy,
    emailError: dialog.error,
    emailSending: dialog.sending,
    emailHint: dialog.hint,
    openEmail: () => void (dialog.isOpen.value = true),
    sendEmailBindCode,
    // The address isn't checked again here, so one that was edited after the code was requested is
    // sent as it stands.
    submitEmail: () => dialog.submit(() => api.bindEmail(form.value.email, form.value.code)),
  }
}

export function usePasswordForm() {
  const { isOpen, form, busy, error, submit } = useFormDialog('登录密码', () => ({
    password: '',
    confirm: '',
  }))

  async function submitPassword() {
    const { password, confirm } = form.value
    if (busy.value) return
    // A mismatch is told in the dialog without a request. The password is sent exactly as typed,
    // including spaces at its ends.
    if (password !== confirm) error.value = '两次输入的密码不一样'
    else await submit(() => api.setPassword({ password }))
  }

  return {
    passwordOpen: isOpen,
    passwordForm: form,
    passwordBusy: busy,
    passwordError: error,
    // Does nothing while account changes are switched off.
    openPassword() {
      if (featureFlags.account_changes) isOpen.value = true
    },
    submitPassword,
  }
}
