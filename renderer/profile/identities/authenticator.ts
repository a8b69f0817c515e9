import type { TotpSetup } from '@vostrala/api/records/account'
import { renderSVG } from 'uqr'
import { reactive, ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { featureFlags, refreshResources } from '../../core/data'
import { cachedRef, useResource } from '../../core/resources'
import { failureText } from '../../ui'

/** Binds an authenticator to the account. `mfaSetup` is set while the authenticator's first code is awaited. */
export function useAuthenticator() {
  const mfaQuery = reactive(useResource('mfa', []))
  const mfa = cachedRef('mfa', [])
  const mfaDialog = shallowRef<Pick<HTMLDialogElement, 'showModal'> | null>(null)
  const mfaSetup = shallowRef<TotpSetup | null>(null)
  const mfaRecovery = shallowRef<string[] | null>(null)
  const mfaCode = ref('')
  const mfaBusy = ref(false)
  const mfaError = ref('')
  const mfaDone = ref('')

  async function run(otherwise: string, work: () => Promise<void>) {
    if (mfaBusy.value) return
    mfaBusy.value = true
    try {
      await work()
      mfaCode.value = ''
      mfaError.value = ''
    } catch (failure) {
      mfaError.value = failureText(failure, otherwise)
    } finally {
      mfaBusy.value = false
      // Reloads after a failure, too: the request may have opened `VerificationDialog`, which can bind authenticators.
      void refreshResources(['mfa'])
    }
  }

  /** Shows the new state immediately. Until the reload ends, the dialog would otherwise offer the same change again. */
  function settle(done: string, codes: string[] | null) {
    mfa.value = { enabled: codes !== null, recovery_remaining: codes?.length }
    mfaSetup.value = null
    mfaRecovery.value = codes?.length ? codes : null
    mfaDone.value = codes?.length === 0 ? '验证器已绑定，但没有收到恢复码，请换一组恢复码' : done
  }

  watch(
    () => mfa.value?.enabled,
    (enabled) => {
      if (!enabled) return
      // The authenticator was bound in `VerificationDialog`, opened by `startMfa`. The error of `startMfa` is outdated.
      if (!mfaSetup.value) mfaError.value = ''
      // If the authenticator was bound elsewhere, the key in `mfaSetup` is no longer valid.
      mfaSetup.value = null
    },
  )

  async function startMfa() {
    if (!featureFlags.totp_binding) return
    await run('发起绑定失败', async () => void (mfaSetup.value = await api.startTotpBinding()))
  }

  async function confirmMfa() {
    if (!featureFlags.totp_binding) return
    await run('验证码不正确', async () =>
      settle('验证器已绑定', (await api.confirmTotpBinding(mfaCode.value)).recovery_codes),
    )
  }

  const newRecoveryCodes = () =>
    run('换发失败', async () =>
      settle(
        '已换一组恢复码，旧的全部作废',
        (await api.regenerateRecoveryCodes(mfaCode.value)).recovery_codes,
      ),
    )

  const turnOffMfa = () =>
    run('关闭失败', async () => {
      await api.disableMfa(mfaCode.value)
      settle('验证器已解绑', null)
    })

  return {
    mfaQuery,
    mfa,
    mfaDialog,
    mfaSetup,
    mfaRecovery,
    mfaCode,
    mfaBusy,
    mfaError,
    mfaDone,
    startMfa,
    confirmMfa,
    newRecoveryCodes,
    turnOffMfa,
    qrDataUri: (text: string) =>
      `data:image/svg+xml,${encodeURIComponent(renderSVG(text, { ecc: 'M', border: 3 }))}`,
  }
}
