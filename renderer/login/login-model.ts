import type { OAuthProvider } from '@vostrala/api/records/account'
import type { LoginOutcome } from '@vostrala/api/records/session'
import { computed, onMounted, reactive, ref, shallowRef, watchEffect, type Ref } from 'vue'
import type { SavedAccount } from '../../bridge'
import { useCaptcha } from '../core/api/captcha'
import { isRefusal } from '../core/api/outcome'
import { listOAuthProviders, verifyLoginMfa } from '../core/api/sign-in'
import { savedAccounts, setToken, signOutLocally } from '../core/request'
import { useLoginCode } from './login-code'
import { useLoginFields, type LoginMode } from './login-fields'
import { useSignInAttempt } from './sign-in-attempt'
import { useConsentGate } from './terms/consent-gate'

export type LoginModel = ReturnType<typeof useLoginModel>

/** The model of the sign-in page. While `diagnosing`, it also offers sign-in methods that most users don't see. */
export function useLoginModel(diagnosing: Readonly<Ref<boolean>>) {
  const { busy, error, challenge, takeover, run, begin, enter, proceed } = useSignInAttempt()
  const captcha = useCaptcha()
  const consent = useConsentGate()
  const fields = useLoginFields()
  const sentCode = useLoginCode(fields.account, error, captcha.token)

  const byQr = ref(false)
  const secondFactorCode = ref('')
  /**
   * Whether the form is shown although there are saved accounts. Every sign-in from the form sets this too: it saves
   * the new account before it has finished, and the account chooser must not replace the form then.
   */
  const atForm = ref(false)
  /** The token of the account that is being signed in. The record can't be compared: a sign-in replaces it. */
  const enteringToken = ref<string>()
  const offered = shallowRef<OAuthProvider[]>([])
  const selected = shallowRef<OAuthProvider>()
  /** Increased to start a provider's authorisation again. */
  const authorization = ref(0)

  const step = computed(() => {
    if (challenge.value) return 'second-factor'
    return savedAccounts.value.length > 0 && !atForm.value ? 'accounts' : 'form'
  })
  const providers = computed(() => (diagnosing.value ? offered.value : []))
  const provider = computed(() => (diagnosing.value ? selected.value : undefined))

  function submit() {
    if (!fields.complete.value || busy.value) return
    consent.withConsent(() => {
      atForm.value = true
      void run(async () => {
        begin()
        await proceed(await fields.login(await captcha.token()))
      })
    })
  }

  function dropChallenge() {
    challenge.value = ''
    secondFactorCode.value = ''
  }

  async function verify() {
    const code = secondFactorCode.value
    if (code.length < 6) return
    const entered = await run(async () => {
      await verifyLoginMfa(challenge.value, code).catch((failure: unknown) => {
        // A refused code is cleared, because the next one would be typed behind it. A code that was just changed stays.
        if (isRefusal(failure) && secondFactorCode.value === code) secondFactorCode.value = ''
        throw failure
      })
      // `challenge` keeps the form open during `enter`. Then it is dropped, because the server accepts it only once.
      await enter().finally(dropChallenge)
    }, '验证失败，请重试')
    if (!entered && error.value.includes('超时')) dropChallenge()
  }

  /** Returns to the saved accounts, or to the form if there are none. */
  function startOver() {
    dropChallenge()
    error.value = ''
    atForm.value = false
  }

  const chooseAccount = ({ token }: SavedAccount) =>
    run(async () => {
      begin()
      enteringToken.value = token
      try {
        await setToken(token)
        await enter()
      } finally {
        enteringToken.value = undefined
      }
    })

  function useOtherAccount() {
    signOutLocally()
    atForm.value = true
    error.value = ''
  }

  function selectMode(next: LoginMode | 'qr') {
    if (busy.value) return
    error.value = ''
    if (next === 'qr') return consent.withConsent(startQr)
    selected.value = undefined
    byQr.value = false
    fields.mode.value = next
  }

  function startQr() {
    selected.value = undefined
    byQr.value = true
    atForm.value = true
  }

  const selectProvider = (next: OAuthProvider) =>
    consent.withConsent(() => {
      error.value = ''
      byQr.value = false
      authorization.value += 1
      selected.value = next
      atForm.value = true
    })

  /** Continues a login that a phone or a provider has confirmed. */
  const finish = (outcome: LoginOutcome) =>
    run(async () => {
      begin()
      await proceed(outcome)
    })

  async function finishQr(outcome: LoginOutcome) {
    const entered = await finish(outcome)
    if (!entered || outcome.mfaChallenge) byQr.value = false
  }

  async function finishOAuth(outcome: LoginOutcome) {
    selected.value = undefined
    await finish(outcome)
  }

  const takeOver = () => run(() => enter(takeover.value))

  function cancelTakeover() {
    if (busy.value) return
    takeover.value = ''
    atForm.value = false
    error.value = ''
    signOutLocally()
  }

  watchEffect(() => {
    if (!diagnosing.value && !busy.value && fields.mode.value === 'totp') selectMode('code')
  })
  onMounted(async () => {
    const items = await listOAuthProviders().catch(() => [])
    offered.value = items.filter((item) => item.can_login)
  })

  return reactive({
    step,
    diagnosing,
    busy,
    error,
    fields,
    sentCode,
    consent,
    submit,
    captchaToken: captcha.token,

    secondFactorCode,
    verify,
    startOver,

    enteringToken,
    chooseAccount,
    useOtherAccount,

    tab: computed(() => (byQr.value ? 'qr' : fields.mode.value)),
    selectMode,
    finishQr,
    providers,
    provider,
    authorization,
    selectProvider,
    closeProvider: () => void (selected.value = undefined),
    retryProvider: () => void (authorization.value += 1),
    finishOAuth,

    takeover,
    takeOver,
    cancelTakeover,
  })
}
