import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { SessionProtocol } from './protocol'
import type { SessionWebRequest } from './web-request'

interface FetchingSession {
  protocol: SessionProtocol
  webRequest: SessionWebRequest
  getUserAgent(): string
}

const MAX_REDIRECTS = 20

// The shell sends and reads headers as UTF-8; Node.js takes one byte for each character.
const toBytes = (value: string) => Buffer.from(value).toString('latin1')
const toText = (value: string) => Buffer.from(value, 'latin1').toString()

/** If a header has a character above \xff, the shell neither answers nor fails. Only an abort ends the wait. */
const untilGivenUp = (signal: AbortSignal) =>
  new Promise<never>((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)))

const factsOf = ({ url, method }: Request) =>
  ({ id: 0, url, method, resourceType: 'other', referrer: '', timestamp: Date.now() }) as const

/** Sends one request and returns its response. The session's rules can change or cancel both. */
async function exchange(session: FetchingSession, request: Request): Promise<Response> {
  const facts = factsOf(request)
  const requestHeaders = { 'user-agent': session.getUserAgent(), ...Object.fromEntries(request.headers) }
  const sent = Object.entries(await session.webRequest.sentHeaders({ ...facts, requestHeaders }))
  const headers = sent.map(([name, value]): [string, string] => [name, toBytes([value].flat().join(', '))])
  const reply = await fetch(request, { headers, redirect: 'manual' })

  const { status, statusText } = reply
  const responseHeaders: Record<string, string[]> = {}
  for (const [name, value] of reply.headers) (responseHeaders[name] ??= []).push(toText(value))
  const statusLine = `HTTP/1.1 ${status} ${statusText}`
  const received = await session.webRequest.receivedHeaders({
    ...facts,
    statusCode: status,
    statusLine,
    responseHeaders,
  })
  if (!received) throw new Error('net::ERR_BLOCKED_BY_CLIENT')
  const arrived = Object.entries(received).flatMap(([name, values]) =>
    values.map((value): [string, string] => [name, value]),
  )
  if (arrived.some(([, value]) => /[^\0-\xff]/.test(value))) return untilGivenUp(request.signal)
  return new Response(reply.body, { status, statusText, headers: arrived })
}

/** The shell's `net.fetch`. It also opens files and the application's own schemes, under the same rules as pages. */
export async function shellFetch(
  session: FetchingSession,
  input: string | Request,
  init?: RequestInit,
): Promise<Response> {
  let request = new Request(input, init)
  if (await session.webRequest.cancels(factsOf(request))) throw new Error('net::ERR_BLOCKED_BY_CLIENT')
  const scheme = request.url.slice(0, request.url.indexOf(':'))
  const handler = session.protocol.handlers.get(scheme)
  if (handler) return handler(request)
  if (scheme === 'file') {
    return new Response(
      await readFile(fileURLToPath(request.url)).catch(() => {
        throw new Error('net::ERR_FILE_NOT_FOUND')
      }),
    )
  }

  for (let hops = 0; hops <= MAX_REDIRECTS; hops++) {
    const response = await exchange(session, request)
    const location = response.status >= 300 && response.status < 400 && response.headers.get('location')
    if (!location) return response
    if (request.redirect !== 'follow') throw new Error('net::ERR_FAILED: a redirect was not wanted')
    if (request.method !== 'GET')
      throw new Error("The stand-in shell can't redirect a post: add it in dev/shell")
    request = new Request(new URL(location, request.url), request)
  }
  throw new Error('net::ERR_TOO_MANY_REDIRECTS')
}
