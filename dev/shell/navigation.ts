import type { Line, Protocol } from './cdp'
import { createEvent } from './events'
import { frames, type WebFrameMain } from './frames'
import { loadError, rejection, type LoadError } from './load-error'
import type { WebContents } from './web-contents'

interface Load {
  url: string
  resolve(): void
  reject(error: Error): void
}

const withoutFragment = (url: string) => url.replace(/#.*$/s, '')
// Only these schemes cause requests that are intercepted. A link with any other scheme opens another program.
const isRequested = (url: string) => /^(https?|file|data|blob|about|javascript):/i.test(url)

/** Loads a page's addresses and emits the events about it in the same order as the shell. */
export function createNavigation(contents: WebContents, line: Promise<Line>) {
  let load: Load | null = null
  /** The address that the main process is loading. No `will-navigate` is emitted for it. */
  let expected: string | null = null
  let isErrorPage = false
  let isLoading = false
  let hasStarted = false
  const lastErrors = new Map<string, LoadError>()

  const isMain = (frame: WebFrameMain) => frame === contents.mainFrame
  const legacy = (frame: WebFrameMain, url: string, isSameDocument: boolean) =>
    [url, isSameDocument, isMain(frame), frame.processId, frame.routingId] as const

  function announce(name: string, frame: WebFrameMain, url: string, isSameDocument = false) {
    const event = createEvent({ url, isSameDocument, isMainFrame: isMain(frame), frame, initiator: frame })
    contents.emit(name, event, ...legacy(frame, url, isSameDocument))
    return event.defaultPrevented
  }

  function fail(frame: WebFrameMain, url: string, error: LoadError) {
    const event = createEvent({})
    contents.emit(
      'did-fail-load',
      event,
      error.errno,
      error.code,
      url,
      isMain(frame),
      frame.processId,
      frame.routingId,
    )
    if (!isMain(frame) || !load) return
    load.reject(rejection(error, load.url))
    load = null
  }

  function listen(page: Line) {
    page.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      const frame = frames.get(frameId)
      if (!frame) return
      if (isMain(frame)) {
        hasStarted = true
        if (!isLoading) contents.emit('did-start-loading')
        isLoading = true
      }
      announce('did-start-navigation', frame, url, /sameDocument/i.test(navigationType))
    })
    page.on('Page.frameRequestedNavigation', ({ frameId, url }) => {
      const frame = frames.get(frameId)
      if (frame && isMain(frame) && !isRequested(url)) announce('will-navigate', frame, url)
    })
    page.on('Page.frameNavigated', ({ frame: facts }) => {
      const frame = frames.get(facts.id)
      if (!frame) return
      const failedUrl = facts.unreachableUrl
      frame.navigated(failedUrl ? { ...facts, url: failedUrl } : facts)
      if (isMain(frame)) isErrorPage = Boolean(failedUrl)
      // `go` reports failed loads that the main process has started, because the browser tells `go` the exact reason.
      if (failedUrl && !(isMain(frame) && load))
        fail(frame, failedUrl, lastErrors.get(facts.id) ?? loadError('Failed'))
      if (!failedUrl && isMain(frame)) contents.emit('did-navigate', createEvent({}), frame.url, 200, 'OK')
    })
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = frames.get(frameId)
      if (!frame) return
      frame.url = url
      announce('did-start-navigation', frame, url, true)
      contents.emit(
        'did-navigate-in-page',
        createEvent({}),
        url,
        isMain(frame),
        frame.processId,
        frame.routingId,
      )
    })
    page.on(
      'Page.domContentEventFired',
      () => void (hasStarted && !isErrorPage && contents.emit('dom-ready')),
    )
    page.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (name === 'firstPaint' && hasStarted && frameId === contents.mainFrame.browserId)
        contents.emit('-first-paint')
    })
    page.on('Page.loadEventFired', () => {
      if (!hasStarted || isErrorPage) return
      // An empty page never paints, but its window must appear too.
      setTimeout(() => contents.emit('-first-paint'), 100).unref()
      contents.emit('did-finish-load')
      load?.resolve()
      load = null
    })
    page.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frames.get(frameId) !== contents.mainFrame || !isLoading) return
      isLoading = false
      contents.emit('did-stop-loading')
    })
  }

  async function go(page: Line, url: string, own: Load) {
    const { errorText } = await page.send('Page.navigate', { url })
    if (errorText && load === own) fail(contents.mainFrame, url, loadError(errorText))
  }

  return {
    listen,
    isLoading: () => isLoading,
    loadURL(url: string) {
      load?.reject(rejection(loadError('Aborted'), load.url))
      return new Promise<void>((resolve, reject) => {
        const own = { url, resolve, reject }
        load = own
        expected = withoutFragment(url)
        line
          .then((page) => go(page, url, own))
          .catch(() => {
            if (load === own) fail(contents.mainFrame, url, loadError('Failed'))
          })
      })
    },
    async reload() {
      expected = withoutFragment(contents.mainFrame.url)
      await (await line).send('Page.reload')
    },
    /** Whether a document request may continue. The main process can prevent that a page is left or redirected. */
    allows(frame: WebFrameMain, url: string, isRedirect: boolean) {
      if (isRedirect) return !announce('will-redirect', frame, url)
      if (!isMain(frame)) return true
      const isOwn = expected === url
      expected = null
      return isOwn || !announce('will-navigate', frame, url)
    },
    requestFailed(frameId: string, reason: Protocol.Network.ErrorReason) {
      lastErrors.set(frameId, loadError(reason))
    },
    end() {
      load?.reject(rejection(loadError('Failed'), load.url))
      load = null
    },
  }
}
