import type { RecorderHandle } from './recorder'

interface Page {
  url: string
  title: string
}

export interface StatsConfig {
  /** The collector's base address. */
  endpoint: string
  websiteId: string
  /** The class of the user's system, in place of a network host. */
  hostname: string
}

interface AnalyticsState extends StatsConfig {
  url: string
  page?: Page
  /** The first page of this run. */
  initialPage?: Page
  /** The collector's newest cache token. */
  cache?: string
  behaviorStarted: boolean
  recorder?: RecorderHandle
}

let state: AnalyticsState | undefined
let pendingReferrer = ''

/** Until this is called, and without a website id, the page sends no analytics. */
export function configureStats(config: StatsConfig) {
  if (state || !config.websiteId) return
  const endpoint = config.endpoint.replace(/\/+$/, '')
  state = { ...config, endpoint, url: `${endpoint}/api/send`, behaviorStarted: false }
  pendingReferrer = document.referrer
}

export function trackPageView(path: string, title = document.title) {
  if (!state) return
  state.page = { url: path.replace(/[?#].*$/s, '') || '/', title }
  state.initialPage ??= state.page
  try {
    state.recorder?.pageChanged()
  } catch {
    // The page view counts without it.
  }
  void sendStatsEvent(state, state.page)
  pendingReferrer = ''
}

/** Nobody waits for this, and nothing that fails here is shown, logged or repeated. */
async function sendStatsEvent(current: AnalyticsState, fields: object, type = 'event') {
  const body = JSON.stringify({
    type,
    payload: {
      website: current.websiteId,
      hostname: current.hostname,
      language: navigator.language,
      screen: `${screen.width}x${screen.height}`,
      ...(pendingReferrer && { referrer: pendingReferrer }),
      ...fields,
    },
  })
  try {
    const response = await fetch(current.url, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        ...(current.cache && { 'x-umami-cache': current.cache }),
      },
      body,
      keepalive: true,
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
    })
    if (!response.ok) return
    const reply = (await response.json()) as { cache?: unknown } | null
    if (typeof reply?.cache !== 'string' || !reply.cache) return
    current.cache = reply.cache
  } catch {
    return
  }
  if (current.behaviorStarted || !current.initialPage) return
  current.behaviorStarted = true
  startBehaviorTracking(current)
}

/** Both parts are files of their own, loaded once the page stands and the collector has answered. */
function startBehaviorTracking(current: AnalyticsState) {
  import('./performance')
    .then(({ startPerformance }) =>
      startPerformance((measured) =>
        sendStatsEvent(current, { ...current.initialPage, ...measured }, 'performance'),
      ),
    )
    .catch(() => {})
  import('./recorder')
    .then(({ startRecorder }) => {
      current.recorder = startRecorder({
        endpoint: current.endpoint,
        websiteId: current.websiteId,
        getCache: () => current.cache,
        getUrl: () => `https://${current.hostname}${current.page?.url ?? '/'}`,
      })
    })
    .catch(() => {})
}
