import type { ClientRequest } from 'electron'
import { watchForSilence } from '../system/silence'

/** The part of the updating library that makes all its requests. It is missing in the library's types. */
export interface LibraryRequests {
  addTimeOutHandler: (request: ClientRequest, fail: (error: Error) => void) => void
}

/**
 * Makes the updating library abort a request when no more data arrives. The library's own time-out starts at the
 * request's `socket` event, which the shell's requests never emit, so a stalled download would never end.
 */
export function endSilentRequests(library: LibraryRequests) {
  library.addTimeOutHandler = (request, fail) => {
    const silence = watchForSilence((error) => {
      fail(error)
      request.abort()
    })
    request.on('abort', silence.stop)
    request.on('error', silence.stop)
    request.on('response', (response) => {
      response.on('data', silence.heard)
      response.on('end', silence.stop)
      response.on('error', silence.stop)
    })
  }
}

/** Returns all bytes of an answer. Fails only if no data arrives for 30 s, however long the whole takes. */
export async function fetchBytes(
  fetch: (url: string, init: RequestInit) => Promise<Response>,
  url: string,
): Promise<Uint8Array> {
  const ending = new AbortController()
  const silence = watchForSilence((error) => ending.abort(error))
  try {
    const reply = await fetch(url, { signal: ending.signal })
    if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
    const chunks: Uint8Array[] = []
    for await (const chunk of reply.body ?? []) {
      silence.heard()
      chunks.push(chunk)
    }
    return Buffer.concat(chunks)
  } finally {
    silence.stop()
  }
}
