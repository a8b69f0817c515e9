import path from 'node:path'
import type { CatalogGame } from '@vostrala/api/records/catalog'
import type { OnlineSession, OverlayInfo, OverlayTrace, ProblemContext } from '../../bridge'
import type { HelperManager, HelperService } from '../helper'
import type { OnlineIdentity } from '../identity'
import type { createOverlays } from '../overlay'
import { componentPath } from '../overlay/backends/components'
import type { PreferencesStore } from '../preferences'
import { systemClock } from '../system/clock'
import { runProcess } from '../system/process-runner'
import { createDiagnosticAccounts } from './accounts'
import type { DiagnosticContext } from './context'
import { lookupGameCrash } from './evidence/games/crash-lookup'
import { createGameProcessWatcher } from './evidence/games/game-watcher'
import { gameProcessTargets, listProcesses } from './evidence/games/process-list'
import { createRoomGame } from './evidence/games/room-game'
import { startRuntimeSampler } from './evidence/host/runtime-sampler'
import { collectLanObservation } from './evidence/lan/lan-observation'
import { createLanDiscoveryObserver } from './evidence/lan/lan-observer'
import { collectEnvironment } from './evidence/network/environment'
import type { Fetch } from './post-report'
import { createIncidentJournal } from './records/incident-journal'
import { createRepairReceiptStore } from './records/repair-receipt-store'
import { createAutoDiagnosticsReporter } from './reports/automatic-reporter'
import { onGameCrashTrace } from './reports/automatic/game-crash'
import { createFeedbackSpool } from './reports/feedback-spool'
import { createQualityWindowCapture } from './reports/quality-window'
import { uploadDiagnosticReport } from './reports/upload'
import { createDeepDiagnosticsRunner } from './runs/deep-diagnostics'
import { createNetworkTestRunner } from './runs/network-test'
import { createRepairOnce } from './runs/repair-once'
import { createSnapshots } from './snapshots'
import { createStewardAction } from './steward/action'
import { collectStewardContext } from './steward/context'
import { createStewardRepairClient } from './steward/repair-client'

const MAINTENANCE_MS = 60_000
const LAN_TICK_MS = 5_000

export interface DiagnosedClient {
  facts: Pick<DiagnosticContext, 'version' | 'build' | 'clientResourceDir' | 'appArchive' | 'apiOrigin'>
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  isPackaged: boolean
  userData: string
  preferences: Pick<PreferencesStore, 'getPreferences' | 'accountTokens'>
  accountCacheFolder: (accountId: number) => string
  identity: Pick<OnlineIdentity, 'currentOnlineSession' | 'signedInSession'>
  helper: HelperService
  overlays: Pick<ReturnType<typeof createOverlays>, 'roomOverlay' | 'networkTestOverlay'>
  runHelperRepair: HelperManager['repairService']
  overlayInfo: () => Promise<OverlayInfo>
  games: () => CatalogGame[]
  trayRoomId: () => string | null
  isQuitting: () => boolean
  fetch: Fetch
  resolveProxy: (url: string) => Promise<string>
  processMetrics: () => Electron.ProcessMetric[]
  onGameTrace: (trace: OverlayTrace) => void
}

export type Diagnostics = ReturnType<typeof startDiagnostics>

/** Creates the diagnostics services, passes the client's events to them, and cleans up their files regularly. */
export function startDiagnostics(client: DiagnosedClient) {
  const { facts, env, preferences } = client
  const { helperManager } = client.helper
  const { roomOverlay, networkTestOverlay } = client.overlays
  const { currentOnlineSession, signedInSession: session } = client.identity
  const origin = facts.apiOrigin
  const accounts = createDiagnosticAccounts({ ...client, currentOnlineSession })
  const storeDeps = { scope: accounts.currentAccountScope, scopeExists: accounts.scopeExists, context }
  const secrets = () => [
    ...preferences.accountTokens(),
    ...[roomOverlay, networkTestOverlay].flatMap((overlay) => overlay.networkSecrets()),
    env.VSL_DEV_HELPER_TOKEN ?? '',
    env.VSL_DEV_HELPER_MANAGER_TOKEN ?? '',
  ]
  const environment = (signal: AbortSignal, options?: { relatedSoftware?: boolean; targets?: string[] }) =>
    collectEnvironment(signal, origin, client.resolveProxy, options)
  /** The online session that last requested a room network. The network's quality is only recorded for this session. */
  let overlayRequester: OnlineSession | null = null
  /** The account whose rooms are in the network's history. */
  let historyOwner: string | undefined

  function context(): DiagnosticContext {
    return {
      ...facts,
      resourceDir: client.helper.resourceDir(),
      channel: preferences.getPreferences().updateChannel,
      session,
      secrets,
      helper: helperManager.diagnosticSnapshot,
      relayEndpoints: () => roomOverlay.diagnosticRelayEndpoints(),
      networkHistory: snapshots.networkHistory,
      persistentHistory: snapshots.persistentHistory,
      environment(signal, options) {
        const { virtualIp, peers } = roomOverlay.current()
        const players = peers.filter(({ entry }) => !entry).slice(0, 2)
        const targets = [virtualIp, ...players.map((peer) => peer.virtualIp)].map((ip) => ip ?? '')
        return environment(signal, { relatedSoftware: options?.relatedSoftware, targets })
      },
      platform: client.platform,
      helperService: client.helper,
      run: runProcess,
      fetch: client.fetch,
    }
  }

  const deepDiagnostics = createDeepDiagnosticsRunner({
    origin,
    session,
    room: roomOverlay.current,
    helper: helperManager.deepDiagnostics,
    secrets,
  })
  const journal = createIncidentJournal(storeDeps)
  const receipts = createRepairReceiptStore({
    ...storeDeps,
    connection: () => ({ connected: helperManager.available(), build: helperManager.helperBuild() }),
    probe: helperManager.probeService,
    variant: client.helper.variant,
    platform: client.platform,
    helper: client.helper,
  })
  const networkTests = createNetworkTestRunner({
    origin,
    session,
    occupied: () => Boolean(client.trayRoomId() || roomOverlay.current().roomId) || client.isQuitting(),
    overlay: networkTestOverlay,
    async environment(signal) {
      const [network, components] = await Promise.all([environment(signal), client.overlayInfo()])
      const status = components.coreInstalled ? 'present' : 'missing_components'
      return { network_state: network, components, status }
    },
    packets: (peerIp, signal) => helperManager.deepDiagnostics(peerIp, false, signal),
    diagnostics: context,
  })
  const spool = createFeedbackSpool(storeDeps)
  const reporter = createAutoDiagnosticsReporter({ context, journal, spool })
  const qualityCapture = createQualityWindowCapture({
    spool,
    context,
    history: roomOverlay.diagnosticHistory,
    identity() {
      const account = accounts.currentAccountScope()?.key
      const online = currentOnlineSession()
      if (!account || !online) return null
      const { roomId: room, epoch, qualityContext } = roomOverlay.current()
      const core = qualityContext?.core_attempt_id ?? null
      return { account, session: online.id, token: online.token, room, epoch, core }
    },
  })
  const stopSampler = startRuntimeSampler(roomOverlay.diagnosticRuntime, client.processMetrics)
  const repairs = createRepairOnce({
    runHelperRepair: client.runHelperRepair,
    receipts,
    isNetworkTestBusy: () => networkTests.busy(),
  })
  const roomGame = createRoomGame({
    apiOrigin: origin,
    fetch: client.fetch,
    currentRoom: () => roomOverlay.current().roomId,
    currentOnlineSession,
    gameOwnerKey: accounts.gameOwnerKey,
    games: client.games,
  })
  const watcher = createGameProcessWatcher({
    platform: client.platform,
    list: () => listProcesses(),
    crash: (search) => lookupGameCrash(search),
    targets: () => gameProcessTargets(client.games(), client.platform),
    owner: accounts.gameOwnerKey,
    captureGame: roomGame.captureGame,
    observe: (params) => helperManager.gameCrash('GameCrashWatch', params),
    evidence: (params) => helperManager.gameCrash('GameCrashCollect', params),
  })
  const observer = createLanDiscoveryObserver({
    session,
    room: roomOverlay.current,
    required: () => roomOverlay.diagnosticDiscoveryContext().required,
    anchor: () => roomOverlay.diagnosticDiscoveryContext().anchor,
    games: () => watcher.current(),
    collect: (target, signal) => collectLanObservation(target, signal, helperManager.deepDiagnostics),
    report: (observation) => reporter.discovery(observation),
  })
  const snapshots = createSnapshots({
    roomOverlay,
    helper: helperManager.diagnosticSnapshot,
    environment,
    components: client.overlayInfo,
    deepDiagnostics,
    networkTests,
    journal,
    receipts,
    spool,
    watcher,
    observer,
  })
  const stewardRepair = createStewardRepairClient({
    origin,
    session,
    deviceId: () => preferences.getPreferences().deviceId,
    version: facts.version,
    platform: client.platform,
    directory: path.join(client.userData, 'ai-repair'),
    collect: (signal) =>
      collectStewardContext(signal, {
        inspect: snapshots.inspectSnapshot,
        logPaths: client.helper.logPaths,
        secrets,
      }),
    action: createStewardAction({
      roomOverlay,
      networkTests,
      repairs,
      inspectSnapshot: snapshots.inspectSnapshot,
      secrets,
      clock: systemClock,
    }),
    machine: {
      helperProgram: () => componentPath(client.helper.resourceDir(), client.platform, 'vostrala-helper'),
      needsApproval: client.platform === 'win32' && client.isPackaged,
      repairCommand: helperManager.repairCommand,
      traces: client.helper.traces,
      run: runProcess,
      env,
      clock: systemClock,
    },
    fetch: client.fetch,
  })

  client.helper.lifecycle.onHelperLifecycle((event) => {
    if (event.stage !== 'connect')
      journal.record('repair', { ...event, room_id: roomOverlay.current().roomId })
  })
  roomOverlay.on('state', (state) => {
    qualityCapture.stateChanged()
    watcher.setRoom(state.roomId)
    void roomGame.lookupRoomGame(state)
  })
  roomOverlay.on('report', (report) => reporter.report(report))
  roomOverlay.on('diagnostic-quality', (record) => {
    const online = currentOnlineSession()
    const isRequester =
      online && online.id === overlayRequester?.id && online.token === overlayRequester.token
    if (isRequester && record.room_id === client.trayRoomId()) qualityCapture.observe(record)
  })
  watcher.on('trace', (trace) => {
    onGameCrashTrace(trace, roomOverlay, spool)
    client.onGameTrace(trace)
  })

  /** Runs all tasks, even if one of them fails or throws. Failed tasks are tried again a minute later. */
  const tryAll = (tasks: (() => Promise<void>)[]) => Promise.allSettled(tasks.map(async (task) => task()))

  async function maintain() {
    await tryAll(
      accounts
        .maintainedScopes()
        .flatMap(({ directory, key }) => [
          () => journal.prune(directory),
          () => receipts.prune(directory, key),
          () => spool.prune(directory, key),
        ]),
    )
    await tryAll([() => networkTests.resumeUploads(), () => receipts.resume(), () => spool.resume()])
  }
  void maintain()
  const timers = [
    setInterval(() => void maintain(), MAINTENANCE_MS).unref(),
    setInterval(() => observer.tick(), LAN_TICK_MS).unref(),
  ]

  return {
    deepDiagnostics,
    networkTests,
    stewardRepair,
    reporter,
    repairs,
    /** Called after each sign-in. Clears the history of another account's rooms, so that no report contains them. */
    signedIn() {
      const account = accounts.currentAccountScope()?.key
      if (!account || account === historyOwner) return
      if (historyOwner) roomOverlay.forgetHistory()
      historyOwner = account
    },
    setOverlayRequester: (requester: OnlineSession | null) => void (overlayRequester = requester),
    uploadReport: (description: string, problem?: ProblemContext) =>
      uploadDiagnosticReport(description, context(), problem),

    stop() {
      for (const timer of timers) clearInterval(timer)
      stopSampler()
      for (const service of [qualityCapture, observer, watcher]) service.dispose()
    },
  }
}
