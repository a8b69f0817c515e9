import { captchaEndpoints, captchaFetch } from './captcha-fetch'

export interface CaptchaSolver {
  /** A fresh token for one protected call. */
  solve: () => Promise<string>
  reset: () => void
  /** Takes the widget out of the page and ends its threads. */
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

/** Puts a hidden widget into the page, which does its proof of work in threads of its own. */
export async function loadCaptchaWidget(endpoint: string): Promise<CaptchaSolver> {
  registerCaptchaEndpoint(endpoint)
  // Read while the widget's code loads, so it has to stand here first.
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
