import { freemem } from 'node:os'
import type { Clock } from '../../../system/clock'
import { createOperationQueue } from '../../operation-queue'
import type { GameCrashRecord } from './crash-lookup'
import type { GameProcess } from './process-list'
import type { CrashSearch } from './windows-crash-events'

/** A game's process, with everything that the watcher knows about it. */
export interface TrackedProcess extends GameProcess {
  game: string
  /** The room in which the user was when the process was first seen. */
  roomId: string
  /** When the watcher first saw the process, in milliseconds since 1970. */
  startedAt: number
  owner: string | null
  peakKb: number
  lastKb: number | null
  /** The exact start time, if the helper knows it. Together with the pid it identifies the process. */
  processStartedAt?: string
  captureStatus?: string
}

interface GameExitEvidence {
  game: string
  name: string
  pid: number
  ran_s: number
  peak_mem_mb: number | null
  last_mem_mb: number | null
  sys_free_mb: number
  exited_at: string
  process_started_at?: string
  crash_capture_status: string
  crash: GameCrashRecord | null
  /** Set if the system's own crash records could not be read. */
  crash_unchecked?: true
  /** The evidence that the helper has collected about the process. */
  crash_evidence?: unknown
}

export interface ExitSources {
  /** Returns a key that changes with each account and sign-in. A game seen under another key isn't reported. */
  owner: () => string | null
  crash: (search: CrashSearch) => Promise<GameCrashRecord | null>
  evidence: (params: object) => Promise<unknown>
}

const toMb = (kib: number) => Math.round(kib / 1024)

/** Returns a function that finds out how a game ended. It waits `crashDelayMs`, as the system records crashes late. */
export function createExitCollector(sources: ExitSources, crashDelayMs: number, clock: Clock) {
  // A game can end with a dozen processes, and each lookup starts a program. The lookups therefore run one by one.
  const lookups = createOperationQueue()

  async function findCrash({ name, pid, startedAt, processStartedAt }: TrackedProcess) {
    const bornAt = processStartedAt === undefined ? undefined : Date.parse(processStartedAt)
    try {
      const crash = await sources.crash({
        name,
        pid,
        from: bornAt ?? startedAt,
        to: clock.wall(),
        ...(bornAt !== undefined && { processStartedAt: bornAt }),
      })
      return { crash }
    } catch {
      return { crash: null, crash_unchecked: true as const }
    }
  }

  /** Returns null if the owner of the process isn't signed in any more. */
  return async (process: TrackedProcess, exitedAt: number): Promise<GameExitEvidence | null> => {
    const { game, name, pid, owner, peakKb, lastKb, processStartedAt } = process
    const isOwners = () => sources.owner() === owner
    if (!isOwners()) return null
    const exited_at = new Date(exitedAt).toISOString()
    const seen = {
      game,
      name,
      pid,
      ran_s: Math.round((exitedAt - process.startedAt) / 1000),
      peak_mem_mb: peakKb > 0 ? toMb(peakKb) : null,
      last_mem_mb: lastKb === null ? null : toMb(lastKb),
      sys_free_mb: toMb(freemem() / 1024),
      exited_at,
      ...(processStartedAt && { process_started_at: processStartedAt }),
      crash_capture_status: process.captureStatus ?? 'process_birth_unavailable',
    }
    await clock.pause(crashDelayMs)
    return lookups.run(async () => {
      if (!isOwners()) return null
      const exit: GameExitEvidence = { ...seen, ...(await findCrash(process)) }
      if (processStartedAt && isOwners())
        exit.crash_evidence = await sources
          .evidence({ pid, started_at: processStartedAt, exited_at })
          .catch(() => ({ status: 'unavailable', reason: 'helper_collection_failed' }))
      return isOwners() ? exit : null
    })
  }
}
