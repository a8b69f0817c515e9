import type { WebRequest, WebRequestFilter } from 'electron'
import { complete } from './missing'
import { rulesChanged } from './rules'

type SendDetails = Electron.OnBeforeSendHeadersListenerDetails
type ReceiveDetails = Electron.OnHeadersReceivedListenerDetails
type Listener<Details, Reply> = (details: Details, callback: (reply: Reply) => void) => void
type RequestListener = Listener<Electron.OnBeforeRequestListenerDetails, Electron.CallbackResponse>
type SendListener = Listener<SendDetails, Electron.BeforeSendResponse>
type ReceiveListener = Listener<ReceiveDetails, Electron.HeadersReceivedResponse>

/** A listener and the addresses for which it is called. A session has one of each kind: a later one replaces it. */
function createRule<L>() {
  let current: { urls: string[]; listener: L } | null = null
  return {
    set(first: WebRequestFilter | L | null, second?: L | null) {
      const [filter, listener] =
        second === undefined ? [null, first as L | null] : [first as WebRequestFilter, second]
      current = listener && { urls: filter?.urls.map(toPattern) ?? ['*'], listener }
      rulesChanged()
    },
    urls: () => current?.urls ?? [],
    for: (url: string) => (current?.urls.some((pattern) => matches(pattern, url)) ? current.listener : null),
  }
}

/** The shell's "<all_urls>" is "*" in the browser. All other patterns are the same. */
const toPattern = (pattern: string) => (pattern === '<all_urls>' ? '*' : pattern)

function matches(pattern: string, url: string) {
  const parts = pattern.split('*').map((part) => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
  return new RegExp(`^${parts.join('.*')}$`, 's').test(url)
}

export type SessionWebRequest = ReturnType<typeof createWebRequest>

export function createWebRequest() {
  const beforeRequest = createRule<RequestListener>()
  const beforeSend = createRule<SendListener>()
  const received = createRule<ReceiveListener>()
  const webRequest = complete('session.webRequest', {
    onBeforeRequest: beforeRequest.set as WebRequest['onBeforeRequest'],
    onBeforeSendHeaders: beforeSend.set as WebRequest['onBeforeSendHeaders'],
    /** Only called for documents, where headers such as the content policy act, and for the main process's requests. */
    onHeadersReceived: received.set as WebRequest['onHeadersReceived'],
  } satisfies Pick<WebRequest, 'onBeforeRequest' | 'onBeforeSendHeaders' | 'onHeadersReceived'>)

  /** Whether the session's rule stops a request before it starts. */
  async function cancels(request: Omit<Electron.OnBeforeRequestListenerDetails, 'uploadData'>) {
    const listener = beforeRequest.for(request.url)
    if (!listener) return false
    const { cancel = false, redirectURL } = await new Promise<Electron.CallbackResponse>((resolve) =>
      listener({ ...request, uploadData: [] }, resolve),
    )
    if (redirectURL) throw new Error("The stand-in shell can't redirect a request: add it in dev/shell")
    return cancel
  }

  /** Returns the request's headers as the session's rule has changed them. */
  async function sentHeaders(request: SendDetails): Promise<Record<string, string | string[]>> {
    const listener = beforeSend.for(request.url)
    if (!listener) return request.requestHeaders
    const given = { ...request, requestHeaders: { ...request.requestHeaders } }
    const { requestHeaders } = await new Promise<Electron.BeforeSendResponse>((resolve) =>
      listener(given, resolve),
    )
    return requestHeaders ?? request.requestHeaders
  }

  /** Returns the response's headers as the session's rule has changed them, or null if the rule cancels it. */
  async function receivedHeaders(response: ReceiveDetails): Promise<Record<string, string[]> | null> {
    const { responseHeaders = {} } = response
    const listener = received.for(response.url)
    if (!listener) return responseHeaders
    const given = { ...response, responseHeaders: { ...responseHeaders } }
    const { cancel, responseHeaders: wanted = responseHeaders } =
      await new Promise<Electron.HeadersReceivedResponse>((resolve) => listener(given, resolve))
    if (cancel) return null
    return Object.fromEntries(Object.entries(wanted).map(([name, values]) => [name, [values].flat()]))
  }

  return Object.assign(webRequest, {
    beforeRequest,
    beforeSend,
    received,
    cancels,
    sentHeaders,
    receivedHeaders,
  })
}
