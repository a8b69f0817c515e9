import { edgesOnPage, pageSize, scrollPercent } from './page-size'

const largestQueue = 20
const queueDelay = 5_000
const scrollDelay = 400

export type Heatmap = ReturnType<typeof startHeatmap>

/** Records where users click, and how far down they scroll on each page. */
export function startHeatmap(options: {
  websiteId: string
  getUrl: () => string
  post: (body: string, final: boolean) => void
  /** Ends the recording when it aborts. */
  signal: AbortSignal
}) {
  const { getUrl, signal } = options
  let queue: object[] = []
  let sending: ReturnType<typeof setTimeout> | undefined
  let sampling: ReturnType<typeof setTimeout> | undefined
  let url = getUrl()
  let pendingDepth = 0
  let reportedDepth = 0

  function send(final = false) {
    clearTimeout(sending)
    if (queue.length === 0) return
    const payload = { website: options.websiteId, events: queue, timestamp: Math.floor(Date.now() / 1000) }
    queue = []
    options.post(JSON.stringify({ type: 'heatmap', payload }), final)
  }

  function add(event: object) {
    queue.push({ ...event, timestamp: Date.now() })
    clearTimeout(sending)
    if (queue.length >= largestQueue) send()
    else sending = setTimeout(send, queueDelay)
  }

  function reportDepth() {
    if (pendingDepth <= reportedDepth) return
    const { width: pageW, height: pageH } = pageSize(true)
    add({ type: 'scroll', url, scrollPct: pendingDepth, ...viewport(), pageW, pageH })
    reportedDepth = pendingDepth
    pendingDepth = 0
  }

  function sampleDepth() {
    sampling = undefined
    pendingDepth = Math.max(pendingDepth, scrollPercent())
    reportDepth()
  }

  function onClick(event: MouseEvent) {
    if (!event.isTrusted || event.button !== 0) return
    const pageX = Math.round(event.pageX)
    const pageY = Math.round(event.pageY)
    const page = pageSize(true)
    const edges = event.target instanceof Element ? edgesOnPage(event.target) : null
    add({
      type: 'click',
      url: getUrl(),
      x: Math.round(event.clientX),
      y: Math.round(event.clientY),
      pageX,
      pageY,
      pageW: Math.max(page.width, pageX, edges?.right ?? 0),
      pageH: Math.max(page.height, pageY, edges?.bottom ?? 0),
      ...viewport(),
    })
  }

  window.addEventListener('scroll', () => (sampling ??= setTimeout(sampleDepth, scrollDelay)), {
    passive: true,
    signal,
  })
  document.addEventListener('click', onClick, { capture: true, signal })
  signal.addEventListener('abort', () => clearTimeout(sampling))
  sampleDepth()

  return {
    flush() {
      reportDepth()
      send(true)
    },
    /** Returns true if the page's address has really changed. */
    pageChanged(): boolean {
      const next = getUrl()
      if (next === url) return false
      reportDepth()
      url = next
      // `reportDepth` doesn't reset `pendingDepth` if that depth was already reported. On the new page, it starts at 0.
      pendingDepth = 0
      reportedDepth = 0
      return true
    },
  }
}

const viewport = () => ({ viewportW: window.innerWidth, viewportH: window.innerHeight })
