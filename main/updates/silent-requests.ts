import type { ClientRequest } from 'electron'
import { watchForSilence } from '../system/silence'

/** What makes all requests of the updating library. Its types leave this out. */
export interface LibraryRequests {
  addTimeOutHandler: (request: ClientRequest, fail: (error: Error) => void) => void
}

/**
 * Makes the updating library give up a request on which nothing arrives any more. Its own time-out waits for the
 * request's `socket` event, which the shell's requests never send: a download that stalls would go on for ever.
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

/** All bytes of an answer, however slowly they come. */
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
