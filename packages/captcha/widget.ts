import { captchaEndpoints, captchaFetch } from './captcha-fetch'

export interface CaptchaSolver {
  /** Returns a new token for one protected call. */
  solve: () => Promise<string>
  reset: () => void
  /** Removes the widget from the page and ends its threads. */
  remove: () => void
}

let installed: typeof fetch | undefined

function registerCaptchaEndpoint(endpoint: string): void {
  const { origin, pathname } = new URL(endpoint, location.href)
  captchaEndpoints.add(`${origin}${pathname.replace(/\/*$/, '/')}`)
  if (installed && window.CAP_CUSTOM_FETCH === installed) return
  installed = captchaFetch(window.CAP_CUSTOM_FETCH ?? ((input, init) => fetch(input, init)))
  window.CAP_CUSTOM_FETCH = installed
}

/** Adds a hidden widget to the page. The widget does its proof of work in separate threads. */
export async function loadCaptchaWidget(endpoint: string): Promise<CaptchaSolver> {
  registerCaptchaEndpoint(endpoint)
  // The widget reads this address while its code loads, so it must be set before the import.
  window.CAP_CUSTOM_WASM_URL = `${endpoint}wasm`
  const { default: Cap } = await import('@cap.js/widget')
  const cap = new Cap({ apiEndpoint: endpoint })
  let previous: Promise<unknown> = Promise.resolve()

  async function solveOnce(): Promise<string> {
    try {
      const result = await cap.solve()
      if (typeof result?.token !== 'string' || !result.token) throw new Error('Invalid solution')
      return result.token
    } finally {
      cap.reset()
    }
  }
  return {
    solve() {
      const solved = previous.then(solveOnce)
      previous = solved.catch(() => {})
      return solved
    },
    reset: () => cap.reset(),
    remove: () => cap.widget.remove(),
  }
}
