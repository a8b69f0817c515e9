/*
 * Tests the overlay channels against a fake room network, with a registry and two pages from a
 * fixture. `call` sends a request as a page would and gives `{ reply }`, or the text of the
 * refusal. `serve` makes new mocks for each use, so tests don't affect each other through them.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { registryWithPages } from '../ipc/pages.fixture'
import { serveOverlayChannels } from './overlay-channels'

const session = { id: 'online', token: 'token' }
const room = { roomId: '7', lease: { provider: 'mock' } }
/**
 * The identity of this object matters: `overlay:leave` compares the state it gets with `current()`
 * by `===`.
 */
const off = { phase: 'off' }
const failed = { phase: 'failed' }

function serve(reinstallUrl: string | null = null, isQuitting = false) {
  const { registry, pages, call } = registryWithPages()
  const roomOverlay = Object.assign(new EventEmitter(), { want: vi.fn(), leave: vi.fn(), current: () => off })
  const setOverlayRequester = vi.fn()
  // It always rejects, so a repair that opens the installer also shows that a missing browser
  // doesn't spoil the reply.
  const openExternal = vi.fn(() => Promise.reject(new Error('no browser')))
  const repairs = { isRepairing: () => false, repairHelperOnce: async () => ({ ok: false }) }
  serveOverlayChannels(registry, {
    roomOverlay: roomOverlay as never,
    diagnostics: { repairs, networkTests: { holdsNetwork: () => false }, setOverlayRequester } as never,
    isQuitting: () => isQuitting,
    onlineSession: () => session,
    reinstallUrl: () => reinstallUrl,
    openExternal,
  })
  return { call, pages, roomOverlay, setOverlayRequester, openExternal }
}

test('the session that asks for a room stays its requester until that room is really left', async () => {
  const { call, roomOverlay, setOverlayRequester } = serve()
  await call('overlay:want', room, 'yes')
  expect(roomOverlay.want).toHaveBeenCalledWith(room, false)
  // The first leave gives null, and the second a copy of `off`, which is not the object that
  // `current()` returns. Both keep the requester. Only the third, with `off` itself, resets it to
  // null.
  roomOverlay.leave.mockResolvedValueOnce(null).mockResolvedValueOnce({ ...off })
  expect(await call('overlay:leave', '8')).toEqual({ reply: null })
  await call('overlay:leave', '7')
  expect(setOverlayRequester.mock.calls).toEqual([[session]])
  roomOverlay.leave.mockResolvedValueOnce(off)
  await call('overlay:leave')
  expect(setOverlayRequester).toHaveBeenLastCalledWith(null)
})

test('a room whose network fails at once is answered with that, and not with the state before', async () => {
  const { call, roomOverlay } = serve()
  roomOverlay.want.mockImplementation(() => {
    // The state changes in a microtask, after `want` has returned `off`. The handler waits for
    // `setImmediate`, which comes later, and so reads `failed`.
    queueMicrotask(() => (roomOverlay.current = () => failed))
    return off
  })
  expect(await call('overlay:want', room)).toEqual({ reply: failed })
})

test('who wants no room is told when somebody wanted one meanwhile', async () => {
  const { call, roomOverlay } = serve()
  roomOverlay.leave.mockResolvedValue(null)
  expect(await call('overlay:want', null)).toBe('房间连接目标已变化')
})

test('a client that quits enters no room, and still leaves one', async () => {
  const { call, roomOverlay } = serve(null, true)
  roomOverlay.leave.mockResolvedValue(off)
  expect(await call('overlay:want', room)).toBe('客户端正在退出')
  // `read` lets a null target through before it asks whether the client is quitting, so leaving
  // still works.
  expect(await call('overlay:want', null)).toEqual({ reply: off })
})

test('every window hears how the room network is doing', () => {
  const { pages, roomOverlay } = serve()
  for (const event of ['state', 'report', 'trace']) roomOverlay.emit(event, event)
  for (const { contents } of [pages.main, pages.other])
    expect(contents.send.mock.calls).toEqual([
      ['overlay:state-changed', 'state'],
      ['overlay:report', 'report'],
      ['overlay:trace', 'trace'],
    ])
})

test.each([
  ['is still there', false, ['https://installer']],
  ['is gone', true, []],
])('a repair that needs a new installation, for a page that %s', async (_case, isGone, opened) => {
  const { call, pages, openExternal } = serve('https://installer')
  // For a destroyed page the handler doesn't ask for the address at all, so nothing is opened, yet
  // the repair's result is still returned.
  pages.main.contents.isDestroyed = () => isGone
  expect(await call('overlay:repair-helper', 'room')).toEqual({ reply: { ok: false } })
  expect(openExternal.mock.calls.flat()).toEqual(opened)
})
