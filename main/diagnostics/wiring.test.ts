import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { initialOverlayState, type OverlayState } from '../../bridge'
import { startDiagnostics, type DiagnosedClient } from './wiring'

/** `made` has the services that the wiring creates, with mocks as members. `given` has the arguments of each. */
const { made, given, service } = vi.hoisted(() => {
  const made: Record<string, any> = {}
  const given: Record<string, any> = {}
  const service = (name: string, replies: Record<string, unknown>) => ({
    [`create${name}`]: (deps: unknown) => {
      given[name] = deps
      const members = Object.entries(replies).map(([member, reply]) => [member, vi.fn((): unknown => reply)])
      return (made[name] = Object.fromEntries(members))
    },
  })
  return { made, given, service }
})
vi.mock('./records/incident-journal', () => service('IncidentJournal', { record: 0, snapshot: {}, prune: 0 }))
vi.mock('./records/repair-receipt-store', () =>
  service('RepairReceiptStore', { begin: 0, snapshot: {}, prune: 0, resume: 0 }),
)
vi.mock('./reports/feedback-spool', () =>
  service('FeedbackSpool', { enqueueEvidence: Promise.resolve(), snapshot: {}, prune: 0, resume: 0 }),
)
vi.mock('./reports/automatic-reporter', () => service('AutoDiagnosticsReporter', { report: 0, discovery: 0 }))
vi.mock('./reports/quality-window', () =>
  service('QualityWindowCapture', { observe: 0, stateChanged: 0, dispose: 0 }),
)
vi.mock('./runs/deep-diagnostics', () => service('DeepDiagnosticsRunner', { snapshot: [] }))
vi.mock('./runs/network-test', () =>
  service('NetworkTestRunner', {
    busy: false,
    start: 0,
    read: 0,
    cancel: 0,
    snapshot: null,
    resumeUploads: 0,
  }),
)
vi.mock('./steward/repair-client', () => service('StewardRepairClient', {}))
vi.mock('./evidence/games/game-watcher', () =>
  service('GameProcessWatcher', { on: 0, setRoom: 0, current: [], diagnosticState: {}, dispose: 0 }),
)
vi.mock('./evidence/lan/lan-observer', () =>
  service('LanDiscoveryObserver', { tick: 0, snapshot: [], diagnosticState: {}, dispose: 0 }),
)
vi.mock('./evidence/host/runtime-sampler', () => ({ startRuntimeSampler: () => () => {} }))
vi.mock('./evidence/network/environment', () => ({ collectEnvironment: async () => ({}) }))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const account = (id: number) => ({ id, token: `token-${id}` })

function start(accounts = [account(1), account(2)]) {
  const now = {
    state: initialOverlayState,
    session: { id: 'online-1', token: 'token-1' },
    token: 'token-1',
    trayRoom: '7',
  }
  const roomOverlay = Object.assign(new EventEmitter(), {
    current: () => now.state,
    diagnosticHistory: (roomId?: string) => ({ of: roomId ?? 'run' }),
    testPeer: vi.fn(async () => ({ text: 'fine' })),
    networkSecrets: () => ['room secret'],
    forgetHistory: vi.fn(),
  })
  const lifecycle = new EventEmitter()
  const fetch = vi.fn(async (_url: string) => Response.json({ game: 'isles' }))
  const onGameTrace = vi.fn()
  const client = {
    facts: { apiOrigin: 'https://api' },
    env: { VSL_DEV_HELPER_TOKEN: 'helper', VSL_DEV_HELPER_MANAGER_TOKEN: 'manager' },
    userData: '/data',
    preferences: {
      getPreferences: () => ({ token: now.token, accounts }),
      accountTokens: () => accounts.map(({ token }) => token),
    },
    accountCacheFolder: (id: number) => `/data/${id}`,
    identity: { currentOnlineSession: () => now.session },
    helper: {
      helperManager: { diagnosticSnapshot: () => Promise.reject(new Error('组网服务未运行')) },
      lifecycle: { onHelperLifecycle: (listener: () => void) => lifecycle.on('event', listener) },
      resourceDir: () => '/resources',
    },
    overlays: { roomOverlay, networkTestOverlay: { networkSecrets: () => [] } },
    overlayInfo: async () => ({ coreInstalled: false }),
    games: () => [{ code: 'isles' }],
    trayRoomId: () => now.trayRoom,
    fetch,
    onGameTrace,
  }
  const diagnostics = startDiagnostics(client as unknown as DiagnosedClient)
  async function show(state: Partial<OverlayState>) {
    now.state = { ...initialOverlayState, ...state }
    roomOverlay.emit('state', now.state)
    await vi.advanceTimersByTimeAsync(0)
  }
  const context = () => given.FeedbackSpool.context()
  const act = (kind: string, signal = new AbortController().signal) =>
    given.StewardRepairClient.action(kind, signal, 5)
  return {
    diagnostics,
    now,
    roomOverlay,
    lifecycle,
    fetch,
    onGameTrace,
    show,
    context,
    act,
  }
}

test('the first 32 accounts are tidied every minute, whatever fails, until the client quits', async () => {
  const { diagnostics } = start(Array.from({ length: 40 }, (_, index) => account(index)))
  const { IncidentJournal: journal, FeedbackSpool: spool, LanDiscoveryObserver: observer } = made
  // Only 31, because the first account has the id 0, which isn't valid.
  expect(journal.prune).toHaveBeenCalledTimes(31)
  expect(spool.prune).toHaveBeenLastCalledWith('/data/31', '31')
  journal.prune.mockImplementation(() => {
    throw new Error('locked')
  })
  await vi.advanceTimersByTimeAsync(60_000)
  expect([spool.resume.mock.calls.length, observer.tick.mock.calls.length]).toEqual([2, 12])
  diagnostics.stop()
  expect([vi.getTimerCount(), observer.dispose.mock.calls.length]).toEqual([0, 1])
})

test('the scope and the secrets follow the preferences', () => {
  const { now, roomOverlay, context } = start()
  const begun = { ...context() }
  roomOverlay.networkSecrets = () => ['next room']
  expect(begun.secrets()).toContain('next room')
  now.token = 'token-2'
  expect(given.IncidentJournal.scope()).toEqual({ directory: '/data/2', key: '2' })
  now.token = 'not saved'
  expect(given.IncidentJournal.scope()).toBeNull()
  expect(context().secrets()).toEqual(['token-1', 'token-2', 'next room', 'helper', 'manager'])
})

test('the journal hears of the helper’s repairs with their room, and not of every connect', async () => {
  const { lifecycle, show } = start()
  await show({ roomId: '7' })
  for (const stage of ['connect', 'repair_started']) lifecycle.emit('event', { stage })
  expect(made.IncidentJournal.record.mock.calls).toEqual([
    ['repair', { stage: 'repair_started', room_id: '7' }],
  ])
})

test.each([
  ['of the session that asked, in its room', { id: 'online-1', token: 'token-1' }, '7', 1],
  ['of another room', { id: 'online-1', token: 'token-1' }, '8', 0],
  ['that an earlier session asked for', { id: 'online-0', token: 'token-1' }, '7', 0],
  ['that another account asked for', { id: 'online-1', token: 'token-2' }, '7', 0],
  ['that nobody asked for', null, '7', 0],
])('the quality of a network %s', (_case, requester, room_id, observed) => {
  const { diagnostics, roomOverlay } = start()
  diagnostics.setOverlayRequester(requester)
  roomOverlay.emit('diagnostic-quality', { room_id })
  expect(made.QualityWindowCapture.observe).toHaveBeenCalledTimes(observed)
})

test('a room’s game is looked up once a minute, and anew for another room or sign-in', async () => {
  const { now, fetch, show } = start()
  const { captureGame } = given.GameProcessWatcher
  await show({ roomId: '7' })
  await show({ roomId: '7' })
  await vi.waitFor(() => expect(captureGame()).toBe('isles'))
  expect(fetch.mock.calls.map(([url]) => url)).toEqual(['https://api/api/v1/rooms/7'])

  fetch.mockRejectedValueOnce(new Error('offline'))
  await vi.advanceTimersByTimeAsync(60_000)
  await show({ roomId: '7' })
  expect([fetch.mock.calls.length, captureGame()]).toEqual([2, 'isles'])

  now.session = { id: 'online-2', token: 'token-1' }
  expect(captureGame()).toBeNull()
  fetch.mockResolvedValue({ ok: true, json: async () => ({ game: 'not in the catalog' }) } as Response)
  await show({ roomId: '7' })
  expect([fetch.mock.calls.length, captureGame()]).toEqual([3, null])
})

test.each([
  ['a plain exit', '7', {}, []],
  ['a crash', '7', { crash: { code: 5 } }, [{ room_id: '7', epoch: 3 }]],
  [
    'a crash in the room before',
    '6',
    { crash_evidence: { status: 'present' } },
    [{ room_id: '6', epoch: null }],
  ],
])('%s of a game', async (_case, roomId, data, queued) => {
  const { onGameTrace, show } = start()
  await show({ roomId: '7', epoch: 3 })
  const trace = { roomId, kind: 'game.exited', at: 'now', data }
  made.GameProcessWatcher.on.mock.calls[0][1](trace)
  expect(made.FeedbackSpool.enqueueEvidence.mock.calls.map((call: unknown[]) => call[2])).toMatchObject(
    queued,
  )
  expect(onGameTrace).toHaveBeenCalledWith(trace)
})

test('the history of a room holds nothing of another', () => {
  const { context } = start()
  made.DeepDiagnosticsRunner.snapshot.mockReturnValue([{ room_id: '7' }, { room_id: '8' }])
  made.LanDiscoveryObserver.diagnosticState.mockReturnValue({ room_id: '7' })
  made.GameProcessWatcher.diagnosticState.mockReturnValue({ room_id: '8' })
  made.NetworkTestRunner.snapshot.mockReturnValue({ id: 'test' })
  expect(context().networkHistory('7')).toEqual({
    of: '7',
    deep_diagnostics: [{ room_id: '7' }],
    lan_observations: [],
    lan_observation_schedule: { room_id: '7' },
    network_test: null,
  })
  expect(context().networkHistory()).toMatchObject({ game_process_watch: {}, network_test: { id: 'test' } })
})

test('the rooms of one account are forgotten when another signs in, and not at its own next sign-in', () => {
  const { diagnostics, now, roomOverlay } = start()
  for (const [token, forgotten] of [
    ['token-1', 0],
    ['token-1', 0],
    ['token-2', 1],
    ['token-2', 1],
  ] as const) {
    now.token = token
    diagnostics.signedIn()
    expect(roomOverlay.forgetHistory).toHaveBeenCalledTimes(forgotten)
  }
})

test('the steward’s inspection survives a source that fails', async () => {
  expect(await start().act('inspect')).toMatchObject({
    helper: { error: '组网服务未运行' },
    components: { coreInstalled: false },
    history: { of: 'run' },
  })
})

test('in a room the steward tests the way to another player', async () => {
  const { act, roomOverlay, show } = start()
  const peer = (virtualIp?: string, entry = false) => ({ virtualIp, entry }) as OverlayState['peers'][number]
  const notPlayers = [peer('10.0.0.1', true), peer('10.0.0.2'), peer()]
  await show({ roomId: '7', virtualIp: '10.0.0.2', peers: notPlayers })
  expect(await act('network_test')).toMatchObject({ ok: false, reason: '当前房间没有可测试的远端成员' })
  await show({ roomId: '7', virtualIp: '10.0.0.2', peers: [...notPlayers, peer('10.0.0.3')] })
  await act('network_test')
  expect(roomOverlay.testPeer).toHaveBeenCalledWith('7', '10.0.0.3')
  await expect(act('format_disk')).rejects.toThrow('不支持的组网工具')
})

test('outside a room the steward runs a network test, which ends with its job', async () => {
  const { act } = start()
  const tests = made.NetworkTestRunner
  const running = { id: 'test', state: 'running', outcome: 'incomplete' }
  tests.start.mockReturnValue(running)
  tests.read.mockReturnValue(running)
  tests.cancel.mockImplementation(() => tests.read.mockReturnValue({ ...running, state: 'cancelled' }))
  const job = new AbortController()
  const result = act('network_test', job.signal)
  await vi.advanceTimersByTimeAsync(1000)
  job.abort()
  await vi.advanceTimersByTimeAsync(250)
  expect(await result).toMatchObject({ ok: false, state: 'cancelled' })
  expect(tests.cancel).toHaveBeenCalledWith(5, 'test')
})
