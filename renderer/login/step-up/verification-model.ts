import type { VerificationApi } from '@vostrala/api'
import { ApiError } from '@vostrala/api/error'
import type { TotpSetup, VerificationChannel, VerificationStatus } from '@vostrala/api/records/account'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { defineMutation } from '../../core/api/mutation'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { featureFlags, useLatest } from '../../core/data'
import { settleVerification, verificationBootstrapNeeded, verificationOpen } from '../../core/request'
import { failureText } from '../../ui'

const RESEND_MS = 60_000

export type VerificationCalls = Pick<
  VerificationApi,
  'status' | 'sendCode' | 'verify' | 'bootstrap' | 'startMFA' | 'confirmMFA'
>

/** Proves the user's identity. The request that was refused without this proof can then be sent again. */
export function useVerificationModel(api: VerificationCalls) {
  const status = shallowRef<VerificationStatus>()
  const channel = ref<VerificationChannel>()
  const code = ref('')
  const sent = ref(false)
  const password = ref('')
  const binding = shallowRef<TotpSetup>()
  const recoveryCodes = ref<string[]>([])
  const busy = ref(false)
  const error = ref('')
  /** The earliest time for another code. Reopening the prompt doesn't reset it, so the pause can't be avoided. */
  let nextCodeAt = 0
  /** A new run begins when a prompt opens or closes. Answers from earlier runs are then stale. */
  const prompts = useLatest()
  let prompt = prompts.begin()

  const step = computed(() => {
    if (!status.value) return 'loading'
    if (binding.value && featureFlags.totp_binding) return 'binding'
    if (status.value.channels.length) return 'channel'
    return verificationBootstrapNeeded.value || featureFlags.totp_binding ? 'password' : 'none'
  })

  /** Throws if the prompt has closed meanwhile, so that the running action ends and can't answer the next prompt. */
  async function answer<T>(reply: Promise<T>): Promise<T> {
    const own = prompt
    const value = await reply
    if (own.aborted) throw new Error('the prompt has closed')
    return value
  }

  async function run(work: () => Promise<void>) {
    if (busy.value) return
    const own = prompt
    busy.value = true
    error.value = ''
    await work().catch((failure) => {
      if (!own.aborted) error.value = failureText(failure, '验证失败')
    })
    if (!own.aborted) busy.value = false
  }

  async function load() {
    status.value = undefined
    status.value = await answer(api.status())
    selectChannel(status.value.channels[0]?.kind)
  }

  function selectChannel(kind?: VerificationChannel) {
    channel.value = kind
    code.value = ''
    sent.value = false
    error.value = ''
  }

  const sendCode = () =>
    run(async () => {
      if (Date.now() < nextCodeAt) throw new Error('请一分钟后再获取验证码')
      const sending = api.sendCode({ channel: channel.value! })
      await answer(sending.then(() => (nextCodeAt = Date.now() + RESEND_MS)))
      sent.value = true
    })

  /** The code whose answer got lost. No code is accepted twice: a refusal now means that it was accepted before. */
  let doubted = ''
  const verify = () =>
    run(async () => {
      const sending = code.value
      await answer(api.verify({ channel: channel.value!, code: sending })).catch((failure) => {
        const unknown = isOutcomeUnknown(failure)
        const isTaken = doubted === sending && failure instanceof ApiError && !unknown
        if (unknown) doubted = sending
        if (!isTaken) throw failure
      })
      settleVerification(true)
    })

  const confirmPassword = () =>
    run(async () => {
      await answer(api.bootstrap({ password: password.value }))
      password.value = ''
      if (verificationBootstrapNeeded.value) return settleVerification(true)
      if (featureFlags.totp_binding) binding.value = await answer(api.startMFA())
    })

  const bind = defineMutation({
    send: () => api.confirmMFA({ code: code.value }),
    invalidates: [],
    // If the recovery codes got lost with the answer, the binding still counts: the user can use the authenticator.
    effect: async () => {
      const { channels } = await api.status()
      return channels.some(({ kind }) => kind === 'totp') ? { answer: { recovery_codes: [] } } : null
    },
  })
  const confirmBinding = () =>
    run(async () => {
      const { recovery_codes: codes } = await answer(bind())
      recoveryCodes.value = codes
      binding.value = undefined
      await load()
    })

  /** Whether the dialog must stay open. If it closed during a binding, the user would never see the recovery codes. */
  const locked = computed(() => busy.value && step.value !== 'loading')
  function cancel() {
    if (!locked.value) settleVerification(false)
  }

  watch(
    verificationOpen,
    (open) => {
      prompt = prompts.begin()
      busy.value = false
      password.value = ''
      binding.value = undefined
      recoveryCodes.value = []
      status.value = undefined
      if (open) void run(load)
    },
    // With `sync`, a prompt that closes and opens again within one tick counts as a new prompt.
    { immediate: true, flush: 'sync' },
  )

  return reactive({
    open: verificationOpen,
    step,
    status,
    channel,
    selectChannel,
    code,
    sent,
    sendCode,
    verify,
    password,
    confirmPassword,
    binding,
    confirmBinding,
    recoveryCodes,
    busy,
    error,
    load: () => run(load),
    locked,
    cancel,
  })
}
