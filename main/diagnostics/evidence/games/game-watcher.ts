import { EventEmitter } from 'node:events'
import type { OverlayTrace } from '../../../../bridge'
import { isRecord, isText } from '../../../ipc/read'
import { systemClock, type Clock } from '../../../system/clock'
import type { Fields } from '../../shapes'
import { createExitCollector, type ExitSources, type TrackedProcess } from './game-exit'
import { isPid, MOST_GAMES, type GameProcess, type ProcessRow } from './process-list'
import { createWatchState, queryFailure, type GameWatchState } from './watch-state'

export type GameProcessWatcher = ReturnType<typeof createGameProcessWatcher>

interface Deps extends ExitSources {
  platform: NodeJS.Platform
  list: () => Promise<ProcessRow[]>
  /** Returns the code of the game for each program name. */
  targets: () => Map<string, string>
  /** Returns the code of the game that the current room plays, as the platform says. Null: unknown. */
  captureGame: () => string | null
  observe: (params: object) => Promise<unknown>
  intervalMs?: number
  crashDelayMs?: number
  clock?: Clock
}

/** Notices when games of the catalog start and end on this machine while the user is in a room. */
export function createGameProcessWatcher({
  platform,
  intervalMs = 5000,
  crashDelayMs = 5000,
  clock = systemClock,
  ...deps
}: Deps) {
  const events = new EventEmitter<{ trace: [OverlayTrace] }>()
  const tracked = new Map<number, TrackedProcess>()
  const state = createWatchState(clock, 3 * intervalMs)
  const collectExit = createExitCollector(deps, crashDelayMs, clock)
  let room: string | null = null
  let stopPolling: (() => void) | null = null
  let isScanning = false
  let isInitial = false
  /** True at the start, because the helper may still be watching games for an earlier client that has crashed. */
  let isHelperWatching = true

  function trace({ roomId }: TrackedProcess, kind: OverlayTrace['kind'], data: Fields) {
    try {
      events.emit('trace', { roomId, kind, at: new Date(clock.wall()).toISOString(), data })
    } catch (error) {
      console.warn('[games] 游戏进程事件转交失败', error)
    }
  }

  /** Stops following a process and reports its exit. The report takes a while, but the scans don't wait for it. */
  function forget(process: TrackedProcess, exitedAt: number) {
    tracked.delete(process.pid)
    void collectExit(process, exitedAt).then((exit) => exit && trace(process, 'game.exited', { ...exit }))
  }

  function follow(process: TrackedProcess, memKb: number | null) {
    process.lastKb = memKb
    process.peakKb = Math.max(process.peakKb, memKb ?? 0)
  }

  function begin(
    { pid, name, memKb }: ProcessRow,
    seen: Pick<TrackedProcess, 'game' | 'roomId' | 'owner'>,
    at: number,
  ) {
    const process = { pid, name, ...seen, startedAt: at, peakKb: memKb ?? 0, lastKb: memKb }
    tracked.set(pid, process)
    const data = { game: seen.game, name, pid }
    if (isInitial) trace(process, 'game.running', { ...data, initial: true })
    else trace(process, 'game.started', data)
  }

  /** Follows the running games, new ones only while the user is in a room. Returns the pids of all running games. */
  function takeIn(rows: ProcessRow[], targets: Map<string, string>, owner: string | null, at: number) {
    const seen = new Set<number>()
    for (const row of rows) {
      const { pid, name, memKb } = row
      let known = tracked.get(pid)
      if (known && (known.name.toLowerCase() !== name.toLowerCase() || known.owner !== owner)) {
        forget(known, at)
        known = undefined
      }
      const game = targets.get(platform === 'win32' ? name.toLowerCase() : name)
      if (known) follow(known, memKb)
      else if (room && game !== undefined) begin(row, { game, roomId: room, owner }, at)
      if (known || game !== undefined) seen.add(pid)
    }
    isInitial = false
    return seen
  }

  async function askHelperToWatch(targets: GameProcess[]): Promise<unknown> {
    // The helper watches nothing and gets nothing to watch, so no connection is opened.
    if (targets.length === 0 && !isHelperWatching) return null
    isHelperWatching = targets.length > 0
    const answer = await deps
      .observe({ targets: targets.map(({ pid, name }) => ({ pid, name })) })
      .catch(() => null)
    // A helper that can't be reached may still watch its earlier targets, so the next scan must ask it again.
    if (!isRecord(answer) || answer.status === 'unavailable') isHelperWatching = true
    return answer
  }

  /** Reads from the helper when each process started. If the time has changed, a new process has got the same pid. */
  function readBirths(answer: unknown, at: number) {
    for (const target of isRecord(answer) && Array.isArray(answer.targets) ? answer.targets : []) {
      if (!isRecord(target) || !isPid(target.pid)) continue
      const { pid, started_at: bornAt, status } = target
      let process = tracked.get(pid)
      if (!process || !isText(bornAt) || Number.isNaN(Date.parse(bornAt))) continue
      const { processStartedAt: before, name, game, lastKb } = process
      if (before && Date.parse(before) !== Date.parse(bornAt)) {
        forget(process, at)
        process = { ...process, startedAt: at, peakKb: lastKb ?? 0 }
        tracked.set(pid, process)
        trace(process, 'game.started', { game, name, pid, process_started_at: bornAt, pid_reused: true })
      }
      process.processStartedAt = bornAt
      if (isText(status)) process.captureStatus = status
    }
  }

  async function scan() {
    const scanned = { room, owner: deps.owner(), at: clock.wall(), began: clock.now() }
    // Answers that arrive after a change of room or account are ignored.
    const isCurrent = () => room === scanned.room && deps.owner() === scanned.owner
    const targets = deps.targets()
    if (targets.size === 0 && tracked.size === 0)
      return state.record({ status: 'not_collected', reason: 'no_catalog_process_targets' })
    let rows: ProcessRow[]
    try {
      rows = await deps.list()
    } catch (error) {
      const failure = { status: 'unavailable', reason: 'process_query_failed' } as const
      if (isCurrent()) state.record({ ...failure, ...queryFailure(error) })
      return
    }
    if (!isCurrent()) return
    const seen = takeIn(rows, targets, scanned.owner, scanned.at)
    if (room) {
      const game = deps.captureGame()
      const watched = [...tracked.values()].filter(
        (process) => process.roomId === room && process.game === game && seen.has(process.pid),
      )
      const answer = await askHelperToWatch(watched.slice(0, MOST_GAMES))
      if (!isCurrent()) return
      readBirths(answer, scanned.at)
    }
    for (const process of tracked.values()) if (!seen.has(process.pid)) forget(process, scanned.at)
    state.record({
      status: 'present',
      reason: seen.size > 0 ? 'catalog_processes_matched' : 'no_catalog_process_matches',
      configured_target_count: targets.size,
      matched_process_count: seen.size,
      elapsed_ms: Math.round(clock.now() - scanned.began),
    })
  }

  /** Scans once. Games that still run when the user leaves the room are followed to their end; then the scans stop. */
  async function tick() {
    if (isScanning) return
    isScanning = true
    try {
      if (room || tracked.size > 0) await scan()
    } catch (error) {
      state.record({ status: 'unavailable', reason: 'watch_failed' })
      console.warn('[games] 游戏进程观察失败', error)
    } finally {
      isScanning = false
    }
    if (room || tracked.size > 0) return
    stopPolling?.()
    stopPolling = null
  }

  /** Returns the running games of the current account. */
  const current = (): GameProcess[] =>
    [...tracked.values()]
      .filter(({ owner }) => owner === deps.owner())
      .slice(0, MOST_GAMES)
      .map(({ pid, name }) => ({ pid, name }))

  function setRoom(next: string | null) {
    if (next === room) return
    room = next
    state.reset()
    if (!room) return void askHelperToWatch([])
    if (stopPolling) return
    isInitial = tracked.size === 0
    stopPolling = clock.every(intervalMs, () => void tick())
    void tick()
  }

  return {
    on: (event: 'trace', listener: (trace: OverlayTrace) => void) => void events.on(event, listener),
    setRoom,
    current,
    diagnosticState: (): GameWatchState => state.read(room, isScanning, current().length),
    dispose() {
      setRoom(null)
      stopPolling?.()
      stopPolling = null
    },
  }
}
