import type { IdentityItem, OAuthStart } from '@vostrala/api/records/account'
import { computed, ref, shallowRef } from 'vue'
import { api } from '../../core/api'
import { featureFlags, refreshResources, useLatest } from '../../core/data'
import { diagnosticsVisible } from '../../core/diagnostics-mode'
import { failureText } from '../../ui'

/** Binds an account of another company to the user's account. */
export function useOAuthBinding() {
  const bindingBusy = ref('')
  const bindingError = ref('')
  const bindingProvider = shallowRef<IdentityItem | null>(null)
  const bindingStart = shallowRef<OAuthStart | null>(null)
  const offered = computed(() => featureFlags.oauth && diagnosticsVisible.value)
  const latest = useLatest()

  async function beginBind(item: IdentityItem) {
    if (bindingBusy.value || !offered.value) return
    bindingBusy.value = item.provider
    bindingError.value = ''
    const run = latest.begin()
    try {
      const start = await api.startOAuthBinding(item.provider)
      if (run.aborted || !offered.value) return
      bindingStart.value = start
      bindingProvider.value = item
    } catch (failure) {
      bindingError.value = failureText(failure, '发起绑定失败')
    } finally {
      bindingBusy.value = ''
    }
  }

  function closeBinding() {
    bindingProvider.value = null
    bindingStart.value = null
  }

  async function onBindDone() {
    closeBinding()
    await refreshResources(['identities'])
  }

  return { bindingBusy, bindingError, bindingProvider, bindingStart, beginBind, closeBinding, onBindDone }
}
