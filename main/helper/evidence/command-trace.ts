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
  /** Gives the helper program this trace's id, so that it can add lines. Null for commands run as administrator. */
  nativeEnvironment: { VSL_DESKTOP_HELPER_TRACE: string } | null
  spawned(pid: number | undefined): void
  /** Records the end of the run. Resolves when the record is written. */
  finished(error?: unknown): Promise<void>
}

const KEPT_FILES = 95
const PRUNE_EVERY = 16

// Windows has neither of these two flags.
const SAFE_OPEN = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** Appends a record, unless the file was replaced by a link or a pipe. Other programs of the user could do this. */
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

/** Records each run of the helper program in a small file, which is created before the run and survives a crash. */
export function createCommandTraces(platform: NodeJS.Platform, env: NodeJS.ProcessEnv) {
  const folder =
    platform === 'win32' && env.LOCALAPPDATA
      ? path.join(env.LOCALAPPDATA, 'Vostrala', 'HelperCommands')
      : null
  let attemptSource: () => string | null = () => null
  let opened = 0

  /** Creates the file for a run. Must be awaited before the run, because the helper program adds lines to the file. */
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
    /** Appends one line after the other. A line that can't be written is dropped: it must not disturb the run. */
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
    /** Sets the function that returns the id of the current overlay attempt. Each later trace contains this id. */
    setTraceAttemptSource(source: () => string | null) {
      attemptSource = source
    },

    openHelperCommandTrace,

    /** Null on systems where no traces are written. Rejects only when the signal aborts. */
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
