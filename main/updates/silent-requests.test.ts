/*
 * Checks that a slow answer may take as long as it likes, while a silent one is given up, both for
 * the updating library and for `fetchBytes`. A local server sends pieces over real connections
 * while the test moves the timers by hand. `begin` starts a request and hands over the server's
 * response, and `sendLate` writes to it after a pause.
 */
import { once } from 'node:events'
import { createServer, request, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { ElectronHttpExecutor } from 'electron-updater/out/electronHttpExecutor'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { endSilentRequests, fetchBytes, type LibraryRequests } from './silent-requests'

let answering: (response: ServerResponse) => void
const server = createServer((_request, response) => answering(response))
let port: number

beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  port = (server.address() as AddressInfo).port
})
afterAll(() => {
  // `close` alone would wait for connections that are still open.
  server.closeAllConnections()
  server.close()
})
// Only these two timers are faked; network events and `setImmediate` still run for real.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

/** Sends a request through the library. There is no shell in this test, so Node.js makes the request. */
function askLibrary(): Promise<unknown> {
  const executor = new ElectronHttpExecutor()
  executor.createRequest = (options, answer) => request(options, answer) as never
  endSilentRequests(executor as unknown as LibraryRequests)
  return executor.request({ protocol: 'http:', hostname: '127.0.0.1', port, path: '/' })
}
const askShell = async () => String(await fetchBytes(fetch, `http://127.0.0.1:${port}/`))

/** Starts a request. Returns the promise of its answer, and the server's response to write to. */
async function begin(ask: () => Promise<unknown>) {
  // `answering` has to be set before the request starts, because the server calls it on arrival.
  const asked = new Promise<ServerResponse>((resolve) => (answering = resolve))
  const answer = ask()
  // The test handles a rejection later. Without this line, Node.js would report it as unhandled before that.
  answer.catch(() => {})
  return { answer, response: await asked }
}

async function sendLate(response: ServerResponse, piece: string) {
  // 14 s stays below the limit of 30 s, so each piece arrives in time.
  await vi.advanceTimersByTimeAsync(14_000)
  await new Promise<void>((resolve) => void response.write(piece, () => setImmediate(resolve)))
}

test.each([
  ['the library', askLibrary],
  ['the shell', askShell],
])('what %s fetches may take minutes, as long as something comes', async (_case, ask) => {
  const { answer, response } = await begin(ask)
  // Six pieces take 84 s in all, well over the limit for a single silence.
  for (const piece of 'slowly') await sendLate(response, piece)
  response.end()
  expect(await answer).toBe('slowly')
})

test.each([
  ['the library', 'before the answer', askLibrary, ''],
  ['the library', 'half-way', askLibrary, 'half'],
  ['the shell', 'before the answer', askShell, ''],
  ['the shell', 'half-way', askShell, 'half'],
])('what %s fetches is given up when the server falls silent %s', async (_case, _when, ask, sent) => {
  const { answer, response } = await begin(ask)
  // Listening starts before the clock moves, or the event could pass unnoticed. Awaiting it at the
  // end shows that the connection itself was dropped, not just the promise rejected.
  const isClosed = once(response, 'close')
  for (const piece of sent) await sendLate(response, piece)
  await vi.advanceTimersByTimeAsync(31_000)
  await expect(answer).rejects.toThrow('网络长时间没有响应')
  await isClosed
})
