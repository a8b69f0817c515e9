import type { CaptchaConfig } from '@vostrala/api/records/account'
import { getCurrentScope, onScopeDispose, readonly, ref } from 'vue'
import type { CaptchaSolver } from './widget'

/** Loads the widget only when it is needed. Most users never need it, and the sign-in page opens faster without it. */
const loadOnDemand = async (endpoint: string) => (await import('./widget')).loadCaptchaWidget(endpoint)

/**
 * Creates the page's `useCaptcha`, whose tokens prove to the server that the user is a person. The server is asked once
 * whether it requires such tokens. If it doesn't, no widget is loaded.
 */
export function createCaptcha(fetchConfig: () => Promise<CaptchaConfig>, load = loadOnDemand) {
  let config: Promise<CaptchaConfig> | undefined

  function getConfig(): Promise<CaptchaConfig> {
    const request = (config ??= fetchConfig())
    request.catch(() => {
      if (config === request) config = undefined
    })
    return request
  }

  return function useCaptcha() {
    const required = ref(false)
    const ready = ref(false)
    let solver: CaptchaSolver | undefined
    let preparing: Promise<void> | undefined
    let disposed = false

    function release() {
      disposed = true
      solver?.remove()
      solver = undefined
    }

    async function start(): Promise<void> {
      const { required: wanted, provider, endpoint } = await getConfig()
      required.value = wanted
      if (wanted) {
        if (provider !== 'cap' || !endpoint) throw new Error('客户端暂不支持服务端配置的人机校验方式')
        solver = await load(endpoint)
        if (disposed) release()
      }
      ready.value = true
    }

    const prepare = (): Promise<void> =>
      (preparing ??= start().catch((error) => {
        preparing = undefined
        throw error
      }))

    /** Returns a token for one protected call, or undefined if the server requires none. */
    async function token(): Promise<string | undefined> {
      await prepare()
      if (!required.value) return
      if (!solver) throw new Error('人机校验组件尚未就绪')
      return solver.solve()
    }

    if (getCurrentScope()) onScopeDispose(release)
    return { required: readonly(required), ready: readonly(ready), prepare, token }
  }
}
