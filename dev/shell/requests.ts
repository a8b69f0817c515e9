import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { Browser } from './browser'
import type { Protocol } from './cdp'
import { createEvent } from './events'
import { frames, type WebFrameMain } from './frames'
import { keyQuestionPath } from './page/messages'
import { onRulesChanged, type RequestPattern } from './rules'
import { allSessions, session, type Session } from './session'

type Paused = Protocol.Fetch.requestPausedPayload
type Headers = Record<string, string[]>

/** Intercepts those requests of all pages that the main process may answer, change or refuse. */
export async function watchRequests({ browser }: Browser) {
  const patterns = (): RequestPattern[] => [
    { urlPattern: '*', resourceType: 'Document', requestStage: 'Request' },
    { urlPattern: 'http*', resourceType: 'Document', requestStage: 'Response' },
    { urlPattern: `*${keyQuestionPath}*` },
    ...allSessions().flatMap(({ protocol, webRequest }) => [
      ...[...protocol.handlers.keys()].map((scheme) => ({ urlPattern: `${scheme}:*` })),
      ...[...webRequest.beforeRequest.urls(), ...webRequest.beforeSend.urls()].map((urlPattern) => ({
        urlPattern,
      })),
    ]),
  ]
  const enable = () => browser.send('Fetch.enable', { patterns: patterns() })
  onRulesChanged(() => void enable().catch(() => {}))

  const fulfil = (
    { requestId }: Paused,
    body: Buffer | string,
    { status = 200, headers = {} }: { status?: number; headers?: Headers } = {},
  ) =>
    browser.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).flatMap(([name, values]) =>
        values.map((value) => ({ name, value })),
      ),
      body: Buffer.from(body).toString('base64'),
    })
  const refuse = ({ requestId }: Paused) =>
    browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })

  async function answerRequest(
    paused: Paused,
    frame: WebFrameMain | undefined,
    own: Session,
  ): Promise<unknown> {
    const { request, requestId, resourceType } = paused
    const url = new URL(request.url)
    if (url.pathname === keyQuestionPath)
      return fulfil(paused, frame && keepsKey(frame, url) ? 'keep' : 'pass')

    if (resourceType === 'Document') {
      // A document without a known frame belongs to a window that a page has tried to open, which is never allowed.
      if (!frame) return refuse(paused)
      if (!frame.contents.gate.allows(frame, request.url, Boolean(paused.redirectedRequestId)))
        return refuse(paused)
    }
    if (await own.webRequest.cancels(facts(paused, frame)))
      return browser.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })

    const handler = own.protocol.handlers.get(url.protocol.slice(0, -1))
    if (handler) {
      const response = await handler(
        new Request(request.url, { method: request.method, headers: request.headers }),
      )
      const body = Buffer.from(await response.arrayBuffer())
      const headers = Object.fromEntries([...response.headers].map(([name, value]) => [name, [value]]))
      return fulfil(paused, body, { status: response.status, headers })
    }

    if (frame && resourceType === 'Document' && url.protocol === 'file:') return openFile(paused, frame, own)
    const headers = await askBeforeSend(paused, own)
    return browser.send('Fetch.continueRequest', { requestId, ...(headers && { headers }) })
  }

  /** Answers requests for file pages if a rule adds headers: a content policy must arrive with the document. */
  async function openFile(paused: Paused, frame: WebFrameMain, own: Session) {
    const { request, requestId } = paused
    const listener = own.webRequest.received.for(request.url)
    const body = listener && (await readFile(fileURLToPath(request.url)).catch(() => null))
    if (!body) return browser.send('Fetch.continueRequest', { requestId })
    const isHtml = /\.html?$/i.test(new URL(request.url).pathname)
    const headers = await askReceived(paused, frame, own, isHtml ? { 'Content-Type': ['text/html'] } : {})
    return headers ? fulfil(paused, body, { headers }) : refuse(paused)
  }

  async function answerResponse(paused: Paused, frame: WebFrameMain | undefined, own: Session) {
    const { requestId, responseErrorReason, responseHeaders = [], responseStatusCode: status = 200 } = paused
    if (responseErrorReason) frame?.contents.gate.requestFailed(paused.frameId, responseErrorReason)
    const isRedirect = status >= 300 && status < 400
    if (!frame || responseErrorReason || isRedirect || !own.webRequest.received.for(paused.request.url)) {
      return browser.send('Fetch.continueRequest', { requestId })
    }
    const before: Headers = {}
    for (const { name, value } of responseHeaders) before[name] = [...(before[name] ?? []), value]
    const headers = await askReceived(paused, frame, own, before)
    if (!headers) return refuse(paused)
    const { body, base64Encoded } = await browser.send('Fetch.getResponseBody', { requestId })
    // The browser has already decompressed the body, so these headers would be wrong.
    for (const name of Object.keys(headers))
      if (/^content-(encoding|length)$/i.test(name)) delete headers[name]
    return fulfil(paused, Buffer.from(body, base64Encoded ? 'base64' : 'utf8'), { status, headers })
  }

  browser.on('Fetch.requestPaused', (paused) => {
    const frame = frames.get(paused.frameId)
    const own = frame?.contents.session ?? session.defaultSession
    const isResponse = paused.responseErrorReason !== undefined || paused.responseStatusCode !== undefined
    // Answering fails if the request's page is already gone.
    ;(isResponse ? answerResponse(paused, frame, own) : answerRequest(paused, frame, own)).catch(() => {
      browser
        .send('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' })
        .catch(() => {})
    })
  })
  await enable()
}

function keepsKey({ contents }: WebFrameMain, url: URL) {
  const event = createEvent({})
  contents.emit('before-input-event', event, JSON.parse(decodeURIComponent(url.search.slice(1))))
  return event.defaultPrevented
}

const facts = ({ request, resourceType }: Paused, frame?: WebFrameMain) => ({
  id: 0,
  url: request.url,
  method: request.method,
  resourceType:
    resourceType === 'Document'
      ? frame?.parent
        ? ('subFrame' as const)
        : ('mainFrame' as const)
      : ('other' as const),
  referrer: request.headers.Referer ?? '',
  timestamp: Date.now(),
  ...(frame && { webContentsId: frame.contents.id }),
})

async function askBeforeSend(paused: Paused, own: Session): Promise<Protocol.Fetch.HeaderEntry[] | null> {
  if (!own.webRequest.beforeSend.for(paused.request.url)) return null
  const headers = await own.webRequest.sentHeaders({
    ...facts(paused),
    requestHeaders: paused.request.headers,
  })
  return Object.entries(headers).map(([name, value]) => ({ name, value: [value].flat().join(', ') }))
}

/** Returns the headers as the session's rule has changed them, or null if the rule cancels the response. */
function askReceived(paused: Paused, frame: WebFrameMain, own: Session, responseHeaders: Headers) {
  const statusCode = paused.responseStatusCode ?? 200
  const statusLine = `HTTP/1.1 ${statusCode} ${paused.responseStatusText ?? 'OK'}`
  return own.webRequest.receivedHeaders({ ...facts(paused, frame), statusCode, statusLine, responseHeaders })
}
