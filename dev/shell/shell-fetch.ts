import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { SessionProtocol } from './protocol'

/** The shell's client also opens files and the application's own schemes. */
export async function shellFetch(
  protocol: SessionProtocol,
  input: string | Request,
  init?: RequestInit,
): Promise<Response> {
  const url = typeof input === 'string' ? input : input.url
  const scheme = url.slice(0, url.indexOf(':'))
  const handler = protocol.handlers.get(scheme)
  if (handler) return handler(new Request(input, init))
  if (scheme !== 'file') return fetch(input, init)
  try {
    return new Response(await readFile(fileURLToPath(url)))
  } catch {
    throw new Error('net::ERR_FILE_NOT_FOUND')
  }
}
