import type { RoomNetLease } from '@vostrala/api/records/net'
import type { CurrentUser } from '@vostrala/api/records/session'
import { afterEach, beforeEach, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import {
  initialOverlayState,
  type OverlayJoinReport,
  type OverlayState,
  type OverlayTarget,
  type OverlayTrace,
} from '../../bridge'
import { roomApi } from '../core/api/families'
import { installDataLayer, resetAccountData, useAccount } from '../core/data'
import { diagnosticsVisible } from '../core/diagnostics-mode'
import { useOverlay } from './overlay-client'

export const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

export const leaseFor = (ms = 60_000) =>
  ({ provider: 'mock', expires_at: new Date(Date.now() + ms).toISOString() }) as RoomNetLease

export const stateOf = (roomId: number | string, state: Partial<OverlayState> = {}): OverlayState => ({
  ...initialOverlayState,
  roomId: String(roomId),
  phase: 'online',
  virtualIp: '10.0.0.2',
  ...state,
})

/** Holds the mock's next call until the test answers it. */
export function holdNext<T>(mock: { mockReturnValueOnce(answer: Promise<T>): unknown }) {
  let resolve!: (answer: T) => void
  let reject!: (error: unknown) => void
  mock.mockReturnValueOnce(new Promise<T>((...settle) => ([resolve, reject] = settle)))
  return { resolve, reject }
}

/** How the work has ended so far: "pending", "done" or its error's message. */
export function track(work: Promise<unknown>) {
  const tracked = { outcome: 'pending' }
  work.then(
    () => (tracked.outcome = 'done'),
    (error: Error) => (tracked.outcome = error.message),
  )
  return tracked
}

export function switchAccount(id: number) {
  resetAccountData()
  useAccount().currentUser = { id } as CurrentUser
}

function channel<T>() {
  const listeners = new Set<(value: T) => void>()
  const subscribe = (listener: (value: T) => void) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }
  return { listeners, subscribe, push: (value: T) => listeners.forEach((listener) => listener(value)) }
}

function createNetwork() {
  const [states, reports, traces] = [
    channel<OverlayState>(),
    channel<OverlayJoinReport>(),
    channel<OverlayTrace>(),
  ]
  const want = vi.fn(async (target: OverlayTarget, _retry?: boolean) =>
    stateOf(target.roomId, { phase: 'preparing', virtualIp: null }),
  )
  const stop = vi.fn(async (_roomId?: string): Promise<OverlayState | null> => initialOverlayState)
  const current = vi.fn(async () => initialOverlayState)
  vi.stubGlobal('vostrala', {
    app: { info: async () => ({ version: '1.2.3', platform: 'win32' }) },
    overlay: {
      want,
      leave: stop,
      state: current,
      onStateChange: states.subscribe,
      onReport: reports.subscribe,
      onTrace: traces.subscribe,
    },
  })
  const scope = effectScope(true)
  return {
    ...scope.run(useOverlay)!,
    scope,
    main: { want, stop, current, states, reports, traces },
    server: {
      lease: vi.spyOn(roomApi, 'playerRoomRoomLease').mockImplementation(async () => leaseFor()),
      events: vi.spyOn(roomApi, 'playerRoomRoomNetEvents').mockResolvedValue(undefined),
      report: vi.spyOn(roomApi, 'playerRoomRoomNetReport').mockResolvedValue({}),
    },
  }
}

/** Gives each test a signed-in page that uses the overlay, with fake timers, a fake main process and a fake server. */
export function useTestNetwork() {
  installDataLayer(createApp({}))
  const network = {} as ReturnType<typeof createNetwork>
  beforeEach(async () => {
    vi.useFakeTimers()
    switchAccount(1)
    Object.assign(network, createNetwork())
    await pass()
  })
  afterEach(() => {
    network.scope.stop()
    resetAccountData()
    diagnosticsVisible.value = false
    vi.restoreAllMocks()
    vi.useRealTimers()
  })
  return network
}
