/*
 * Tests `HelperClient` against a real socket server whose replies each test writes itself.
 * Messages are JSON values, one on each line: a request has an `id` and a `method`, and its reply
 * repeats the `id`. `open` sends `Hello` and needs a well-formed result before other calls can
 * work. `listen` starts the server and registers clean-ups, which run after each test.
 */
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { setImmediate } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { freshEndpoint } from '../../dev/helper/endpoint'
import { HelperClient } from './client'
import { requiredHelperMethods } from './protocol'

const hello = { version: 1, build: '1.0.0', platform: 'linux', methods: requiredHelperMethods }
const cleanUps: (() => unknown)[] = []

afterEach(async () => {
  // What was opened last is closed first. `splice(0)` also empties the list, so no clean-up runs
  // again after the next test.
  for (const cleanUp of cleanUps.splice(0).toReversed()) await cleanUp()
})

/** Starts a server whose replies the test writes itself, byte by byte. */
async function listen(answer: (request: { id: number; method: string }, socket: Socket) => void) {
  const endpoint = freshEndpoint(tmpdir())
  const server = createServer((socket) => {
    // Closing a server doesn't end its open connections, so each socket needs its own clean-up.
    cleanUps.push(() => socket.destroy())
    // Without a listener, a connection reset would be thrown as an uncaught `error` event and fail
    // the run.
    socket.on('error', () => {})
    socket.on('data', (data) => {
      for (const line of data.toString().trim().split('\n')) answer(JSON.parse(line), socket)
    })
  })
  await new Promise<void>((resolve) => server.listen(endpoint, resolve))
  cleanUps.push(() => server.close())
  return { endpoint }
}

const frame = (value: unknown) => `${JSON.stringify(value)}\n`

/** Sends the pieces one by one, as a slow pipe would. */
async function trickle(socket: Socket, ...pieces: (string | Buffer)[]) {
  for (const piece of pieces) {
    await new Promise((written) => socket.write(piece, written))
    // Between these two calls, the event loop reads its sockets. So the client gets each piece alone.
    await setImmediate()
    await setImmediate()
  }
}

test('reads its replies out of whatever else the stream carries', async () => {
  const address = await listen((request, socket) => {
    if (request.method === 'Hello') return void socket.write(frame({ id: request.id, result: hello }))
    const reply = Buffer.from(frame({ id: request.id, result: '组网服务' }))
    // `组` takes three bytes in UTF-8, so this cut leaves a third of it at the end of one piece. A
    // client that decoded each piece alone would garble the text.
    const inTheMiddleOfACharacter = reply.indexOf('组') + 1
    // First come lines that aren't messages, among them valid JSON such as `null` and `5`, and an
    // event that nobody listens to. A progress event ending in CRLF follows, then the reply in
    // three pieces.
    void trickle(
      socket,
      `null\n5\n\nnot json\n${frame({ event: 'state', payload: 1 })}`,
      frame({ event: 'progress', id: request.id, payload: { step: '放行防火墙' } }).replace('\n', '\r\n'),
      reply.subarray(0, inTheMiddleOfACharacter),
      reply.subarray(inTheMiddleOfACharacter, -3),
      reply.subarray(-3),
    )
  })
  const progress = vi.fn()
  const client = new HelperClient({ progress })
  cleanUps.push(client.close)
  expect(client.tooOld()).toBe(false)
  await client.open(address)
  expect(client.connected()).toBe(true)
  await expect(client.call('Status')).resolves.toBe('组网服务')
  expect(progress).toHaveBeenCalledExactlyOnceWith({ step: '放行防火墙' })
})

test('drops a reply that comes too late and never uses an id twice', async () => {
  const ids: number[] = []
  let late: (() => void) | undefined
  const address = await listen(({ id, method }, socket) => {
    ids.push(id)
    const reply = () => socket.write(frame({ id, result: method === 'Hello' ? hello : method }))
    // This reply is held back until the next call, when `Sample` has already given up after 20 ms.
    if (method === 'Sample') return void (late = reply)
    // The late reply goes out first, so a client that matched replies by order and not by id would
    // resolve `Status` with `Sample`.
    if (method === 'Status') late?.()
    reply()
  })
  const client = new HelperClient()
  cleanUps.push(client.close)
  await client.open(address)
  await expect(client.call('Sample', undefined, 20)).rejects.toMatchObject({
    message: 'helper 的 Sample 超时',
    code: 'ETIMEDOUT',
  })
  await expect(client.call('Status')).resolves.toBe('Status')
  await client.open(address)
  // `Hello` has 1, `Sample` 2 and `Status` 3. The second `open` sends its `Hello` with 4, so the
  // count goes on across connections.
  expect(ids).toEqual([1, 2, 3, 4])
})

test.each([
  ['names no methods', { version: 1, build: '1.0.0', platform: 'linux' }],
  ['is no object', 'hello'],
])('refuses a helper whose handshake %s', async (_case, result) => {
  const client = new HelperClient()
  const address = await listen(({ id }, socket) => socket.write(frame({ id, result })))
  await expect(client.open(address)).rejects.toMatchObject({ code: 'MALFORMED_HELLO' })
  expect(client.connected()).toBe(false)
  await expect(client.call('Status')).rejects.toThrow('helper 没连上')
})

// The second row sends 1,048,577 characters without a line end, one more than 1 MiB, and expects
// the client to drop the connection.
test.each([
  ['the helper goes away', (socket: Socket) => socket.destroy()],
  ['a line never ends', (socket: Socket) => socket.write('x'.repeat(1_048_577))],
])('lets nobody wait when %s', async (_case, misbehave) => {
  const address = await listen(({ id, method }, socket) => {
    if (method === 'Hello') socket.write(frame({ id, result: hello }))
    else if (method === 'Status') misbehave(socket)
  })
  const closed = vi.fn()
  const client = new HelperClient({ closed })
  await client.open(address)
  // `Sample` gets no answer, so only the lost connection, which `Status` sets off, can settle it.
  // Both expectations are attached at once, so neither rejection goes unhandled.
  const calls = [client.call('Sample'), client.call('Status')].map((call) =>
    expect(call).rejects.toThrow('helper 连接断开'),
  )
  await Promise.all(calls)
  expect(closed).toHaveBeenCalledOnce()
  expect(client.connected()).toBe(false)
})

test('a close ends an open that still waits for the handshake', async () => {
  const client = new HelperClient()
  // The server closes the client when `Hello` arrives, so `open` is still waiting at that moment.
  const address = await listen(() => client.close())
  await expect(client.open(address)).rejects.toThrow('helper 连接断开')
  // A closed client still tries a new endpoint, and the system's own error code reaches the
  // caller.
  await expect(client.open({ endpoint: '/nowhere/helper.sock' })).rejects.toMatchObject({ code: 'ENOENT' })
})
