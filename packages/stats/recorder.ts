import { startHeatmap, type Heatmap } from './heatmap'
import { isSampled, readRecorderConfig, type RecorderConfig } from './recorder-config'
import { startReplay, type Replay } from './replay'
import { byteLength } from './replay-sender'

const tokenTests = 51
const tokenInterval = 100
/** Requests with `keepalive`, which continue after the page is closed, may hold 64 KiB in total. */
const largestLastBody = 60_000

export interface RecorderHandle {
  pageChanged(): void
  stop(): void
}

/** Records replays and heatmaps for the share of runs that the collector asks for. All failures are silent. */
export function startRecorder(options: {
  endpoint: string
  websiteId: string
  getCache: () => string | undefined
  /** The anonymous address of the current page. */
  getUrl: () => string
}): RecorderHandle {
  const { endpoint, websiteId, getCache, getUrl } = options
  const stopping = new AbortController()
  const { signal } = stopping
  let heatmap: Heatmap | undefined
  let replay: Replay | undefined

  function post(body: string, final: boolean) {
    const token = getCache()
    if (!token) return
    fetch(`${endpoint}/api/record`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'x-umami-cache': token },
      body,
      keepalive: final && byteLength(body) < largestLastBody,
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
    }).catch(() => {})
  }

  async function loadConfig(): Promise<RecorderConfig | null> {
    const response = await fetch(`${endpoint}/api/websites/${websiteId}/recorder`, {
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
    })
    return response.ok ? readRecorderConfig(await response.json()) : null
  }

  async function hasToken(): Promise<boolean> {
    for (let test = 0; test < tokenTests && !signal.aborted; test++) {
      if (test > 0) await new Promise((resolve) => setTimeout(resolve, tokenInterval))
      if (getCache()) return true
    }
    return false
  }

  function flush() {
    heatmap?.flush()
    replay?.flush(true)
  }

  async function start() {
    const config = await loadConfig()
    if (!config || (!config.replayEnabled && !config.heatmapEnabled)) return
    if (document.readyState !== 'complete') {
      await new Promise((resolve) => window.addEventListener('load', resolve, { once: true, signal }))
    }
    if (!(await hasToken()) || signal.aborted) return

    const isReplayed = config.replayEnabled && isSampled(config.sampleRate)
    const isMapped = config.heatmapEnabled && isSampled(config.heatmapSampleRate)
    if (!isReplayed && !isMapped) return
    document.addEventListener('visibilitychange', () => document.hidden && flush(), { signal })
    window.addEventListener('pagehide', flush, { signal })
    window.addEventListener('beforeunload', flush, { signal })
    if (isMapped) heatmap = startHeatmap({ websiteId, getUrl, post, signal })
    if (!isReplayed) return
    const started = await startReplay({ ...config, websiteId, getUrl, post })
    if (signal.aborted) started.end()
    else replay = started
  }

  function pageChanged() {
    if (!signal.aborted && heatmap?.pageChanged()) replay?.pageChanged(getUrl())
  }

  start().catch(() => {})
  return {
    pageChanged,
    stop() {
      if (signal.aborted) return
      pageChanged()
      heatmap?.flush()
      replay?.end()
      stopping.abort()
    },
  }
}
