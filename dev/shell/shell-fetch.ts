import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { SessionProtocol } from './protocol'
import type { SessionWebRequest } from './web-request'

interface FetchingSession {
  protocol: SessionProtocol
  webRequest: SessionWebRequest
  getUserAgent(): string
}

/** The shell's client also opens files and the application's own schemes, under the same rule as pages. */
export async function shellFetch(
  session: FetchingSession,
  input: string | Request,
  init?: RequestInit,
): Promise<Response> {
  const asked = typeof input === 'string' ? { url: input, method: 'GET', headers: {} } : input
  const { url } = asked
  const method = init?.method ?? asked.method
  const facts = { id: 0, url, method, resourceType: 'other', referrer: '', timestamp: Date.now() } as const
  if (await session.webRequest.cancels(facts)) throw new Error('net::ERR_BLOCKED_BY_CLIENT')

  const scheme = url.slice(0, url.indexOf(':'))
  const handler = session.protocol.handlers.get(scheme)
  if (handler) return handler(new Request(input, init))
  if (scheme !== 'file') {
    const headers = new Headers(init?.headers ?? asked.headers)
    // The shell sends the bytes of UTF-8; Node.js takes a header one byte for each character.
    if (!headers.has('user-agent'))
      headers.set('user-agent', Buffer.from(session.getUserAgent()).toString('latin1'))
    return fetch(input, { ...init, headers })
  }
  try {
    return new Response(await readFile(fileURLToPath(url)))
  } catch {
    throw new Error('net::ERR_FILE_NOT_FOUND')
  }
}
