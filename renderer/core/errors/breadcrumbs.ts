import type { Breadcrumb } from '@vostrala/obs'
import { onTokenChange } from '../request/credentials'

const limit = 200
const ring: Breadcrumb[] = []
// The next account's error reports must not contain the rooms and people of the previous account.
onTokenChange(() => void (ring.length = 0))

/** Notes an event that may explain a later failure. Breadcrumbs leave the page only with the next error report. */
export function addBreadcrumb(
  category: string,
  message: string,
  level: 'info' | 'warning' | 'error' = 'info',
) {
  ring.push({ timestamp: Date.now() / 1000, category, level, message })
  if (ring.length > limit) ring.shift()
}

export const currentBreadcrumbs = (): Breadcrumb[] => [...ring]

/** Leaves a breadcrumb for every request of the page; the requests themselves pass unchanged. */
export function recordFetchBreadcrumbs() {
  const send = window.fetch
  window.fetch = async (input, init) => {
    const request = input instanceof Request ? input : null
    const address = request ? request.url : String(input)
    // Error reports must not describe their own sending.
    if (address.includes('/envelope/')) return send(input, init)
    const call = `${(init?.method ?? request?.method ?? 'GET').toUpperCase()} ${address}`
    try {
      const response = await send(input, init)
      const failed = response.status >= 400
      const requestId = failed && response.headers.get('X-Request-Id')
      const trace = requestId ? ` [X-Request-Id: ${requestId}]` : ''
      addBreadcrumb('http', `${call} → ${response.status}${trace}`, failed ? 'warning' : 'info')
      return response
    } catch (error) {
      addBreadcrumb('http', `${call} → 失败`, 'warning')
      throw error
    }
  }
}
