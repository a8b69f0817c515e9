import { freemem } from 'node:os'
import type { Clock } from '../../../system/clock'
import { createOperationQueue } from '../../operation-queue'
import type { GameCrashRecord } from './crash-lookup'
import type { GameProcess } from './process-list'
import type { CrashSearch } from './windows-crash-events'

/** A game's process as the watcher has followed it. */
export interface TrackedProcess extends GameProcess {
  game: string
  /** Where it was first seen. */
  roomId: string
  /** When the watcher first saw it. */
  startedAt: number
  owner: string | null
  peakKb: number
  lastKb: number | null
  /** As the helper gave it: with the pid it names the process for good. */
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
  /** The system's own records could not be read. */
  crash_unchecked?: true
  /** What the helper kept of the process. */
  crash_evidence?: unknown
}

export interface ExitSources {
  /** Changes with the account and its sign-in: what one sees of the machine is not told to the next. */
  owner: () => string | null
  crash: (search: CrashSearch) => Promise<GameCrashRecord | null>
  evidence: (params: object) => Promise<unknown>
}

const toMb = (kib: number) => Math.round(kib / 1024)

/** Finds out how a game ended. `crashDelayMs` is what the system needs to write down a crash. */
export function createExitCollector(sources: ExitSources, crashDelayMs: number, clock: Clock) {
  // A game can end with a dozen processes of one name, and each lookup starts a program.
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

  /** Null when its owner is no longer signed in. */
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
