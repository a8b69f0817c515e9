import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { lstat, mkdir, open, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { errorCodeOf } from '../../system/error-code'
import type { ProcessRunner, RunOptions, RunResult } from '../../system/process-runner'
import { isSameFile } from '../../system/regular-file'
import {
  MAX_TRACE_BYTES,
  readAttemptId,
  readTraceFolder,
  traceFiles,
  type HelperCommand,
  type HelperCommandTraces,
} from './command-trace-records'

export interface HelperCommandTrace {
  /** Tells the helper program under which id to add its own lines; null for commands that ask for elevation. */
  nativeEnvironment: { VSL_DESKTOP_HELPER_TRACE: string } | null
  spawned(pid: number | undefined): void
  /** Resolves when that is written down. */
  finished(error?: unknown): Promise<void>
}

const KEPT_FILES = 95
const PRUNE_EVERY = 16

// Windows has neither of these two flags.
const SAFE_OPEN = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** Other programs of the user can reach the file, so it may have been swapped for a link or a pipe meanwhile. */
async function append(file: string, record: object, flags: number) {
  const line = `${JSON.stringify(record)}\n`
  const known = flags & constants.O_EXCL ? null : await lstat(file, { bigint: true })
  const handle = await open(file, flags | constants.O_WRONLY | SAFE_OPEN, 0o600)
  try {
    const opened = await handle.stat({ bigint: true })
    const isOurs = !known || (known.isFile() && isSameFile(known, opened))
    if (!isOurs || Number(opened.size) + Buffer.byteLength(line) > MAX_TRACE_BYTES) return
    await handle.writeFile(line)
    await handle.sync()
  } finally {
    await handle.close()
  }
}

async function prune(folder: string) {
  for (const name of traceFiles(await readdir(folder)).slice(KEPT_FILES))
    await rm(path.join(folder, name), { force: true })
}

export type CommandTraces = ReturnType<typeof createCommandTraces>

/** One small file for each run of the helper program, written before the run and readable whatever becomes of it. */
export function createCommandTraces(platform: NodeJS.Platform, env: NodeJS.ProcessEnv) {
  const folder =
    platform === 'win32' && env.LOCALAPPDATA
      ? path.join(env.LOCALAPPDATA, 'Vostrala', 'HelperCommands')
      : null
  let attemptSource: () => string | null = () => null
  let opened = 0

  /** To be awaited before the run: the helper program adds its lines to the file that is made here. */
  async function openHelperCommandTrace(command: HelperCommand): Promise<HelperCommandTrace | null> {
    if (!folder) return null
    const operationId = `${String(Date.now()).padStart(13, '0')}-${randomUUID()}`
    const file = path.join(folder, `${operationId}.jsonl`)
    const attemptId = readAttemptId(attemptSource())
    let child: number | undefined
    let isFinished = false
    let written = Promise.resolve()

    const record = (phase: string, more: object = {}) => ({
      at: new Date().toISOString(),
      phase,
      command,
      operation_id: operationId,
      parent_pid: process.pid,
      attempt_id: attemptId,
      ...more,
    })
    /** One after the other. A trace that can't be written must not disturb the run. */
    function add(line: object) {
      written = written.then(() => append(file, line, constants.O_APPEND)).catch(() => {})
      return written
    }

    try {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      if (opened++ % PRUNE_EVERY === 0) await prune(folder)
      await append(file, record('launch'), constants.O_CREAT | constants.O_EXCL)
    } catch {
      return null
    }
    const isElevated = command === 'repair' || command === 'repair-command'
    return {
      nativeEnvironment: isElevated ? null : { VSL_DESKTOP_HELPER_TRACE: operationId },
      spawned(pid) {
        child = pid
        if (pid !== undefined) void add(record('spawned', { pid }))
      },
      finished(error) {
        if (isFinished) return written
        isFinished = true
        const code = errorCodeOf(error)
        return add(
          record('finished', {
            pid: child,
            result: error ? 'failed' : 'ok',
            ...(code !== undefined && { error_code: code }),
          }),
        )
      },
    }
  }

  return {
    /** Whose overlay attempt the commands from now on belong to. */
    setTraceAttemptSource(source: () => string | null) {
      attemptSource = source
    },

    openHelperCommandTrace,

    /** Null where no traces are written. Rejects only when the signal aborts. */
    readHelperCommandTraces: async (signal: AbortSignal): Promise<HelperCommandTraces | null> =>
      folder ? readTraceFolder(folder, signal) : null,

    async spawnTracedHelperCommand(
      command: HelperCommand,
      run: ProcessRunner,
      file: string,
      args: string[],
      options: RunOptions,
    ): Promise<RunResult> {
      const trace = await openHelperCommandTrace(command)
      const native = trace?.nativeEnvironment
      const result = await run(file, args, {
        ...options,
        ...(native && { env: { ...(options.env ?? env), ...native } }),
        onSpawn: (pid) => trace?.spawned(pid),
      })
      await trace?.finished(result.error)
      return result
    },
  }
}
