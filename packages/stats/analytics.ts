import type { RecorderHandle } from './recorder'

interface Page {
  url: string
  title: string
}

export interface StatsConfig {
  /** The collector's base address. */
  endpoint: string
  websiteId: string
  /** The user's kind of system, such as `windows`. It replaces the host name that the collector expects. */
  hostname: string
}

interface AnalyticsState extends StatsConfig {
  url: string
  page?: Page
  /** The first page of this run. */
  initialPage?: Page
  /** The latest token from the collector. Each request sends it back. */
  cache?: string
  behaviorStarted: boolean
  recorder?: RecorderHandle
}

let state: AnalyticsState | undefined
let pendingReferrer = ''

/** Turns analytics on, unless the website id is empty. Before this call, the page sends none. */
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
    // The page view is still sent if the recorder fails.
  }
  void sendStatsEvent(state, state.page)
  pendingReferrer = ''
}

/** Sends one event to the collector. A failure is neither shown nor logged, and the event isn't sent again. */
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

/** Loads both parts from separate files, after the collector's first reply, so that they don't delay the page. */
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
