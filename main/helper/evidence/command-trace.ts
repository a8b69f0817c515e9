import { randomUUID } from 'node:crypto'
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  rmSync,
  writeSync,
} from 'node:fs'
import path from 'node:path'
import { errorCodeOf } from '../../system/error-code'
import type { ProcessRunner, RunOptions, RunResult } from '../../system/process-runner'

export type HelperCommand = 'service-status' | 'version' | 'network-evidence' | 'repair' | 'repair-command'

export interface HelperCommandTrace {
  /** Tells the helper program under which id to add its own lines; null for commands that ask for elevation. */
  nativeEnvironment: { VSL_DESKTOP_HELPER_TRACE: string } | null
  spawned(pid: number | undefined): void
  finished(error?: unknown): void
}

const MAX_BYTES = 8192
const KEPT_FILES = 95
const PRUNE_EVERY = 16
const FILE_NAME = /^\d{13}-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.jsonl$/
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

// Neither exists on Windows.
const SAFE_OPEN = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** Other programs of the user can reach the file, so it may have been swapped for a link or a pipe meanwhile. */
function append(file: string, record: object, flags: number) {
  const line = `${JSON.stringify(record)}\n`
  const known = flags & constants.O_EXCL ? null : lstatSync(file)
  const descriptor = openSync(file, flags | constants.O_WRONLY | SAFE_OPEN, 0o600)
  try {
    const opened = fstatSync(descriptor)
    const same = !known || (known.isFile() && known.dev === opened.dev && known.ino === opened.ino)
    if (!same || !opened.isFile() || opened.size + Buffer.byteLength(line) > MAX_BYTES) return
    writeSync(descriptor, line)
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

function prune(folder: string) {
  const files = readdirSync(folder).filter((name) => FILE_NAME.test(name))
  for (const name of files.toSorted().toReversed().slice(KEPT_FILES))
    rmSync(path.join(folder, name), { force: true })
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

  function openHelperCommandTrace(command: HelperCommand): HelperCommandTrace | null {
    if (!folder) return null
    const operationId = `${String(Date.now()).padStart(13, '0')}-${randomUUID()}`
    const file = path.join(folder, `${operationId}.jsonl`)
    let attemptId: string | null
    let child: number | undefined
    let isFinished = false

    const write = (phase: string, more: object = {}, flags = constants.O_APPEND) =>
      append(
        file,
        {
          at: new Date().toISOString(),
          phase,
          command,
          operation_id: operationId,
          parent_pid: process.pid,
          attempt_id: attemptId,
          ...more,
        },
        flags,
      )
    const tryWrite = (phase: string, more: object) => {
      try {
        write(phase, more)
      } catch {
        // A trace that can't be written must not disturb the run.
      }
    }

    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      if (opened++ % PRUNE_EVERY === 0) prune(folder)
      const attempt = attemptSource()
      attemptId = attempt && UUID.test(attempt) ? attempt : null
      write('launch', {}, constants.O_CREAT | constants.O_EXCL)
    } catch {
      return null
    }
    const isElevated = command === 'repair' || command === 'repair-command'
    return {
      nativeEnvironment: isElevated ? null : { VSL_DESKTOP_HELPER_TRACE: operationId },
      spawned(pid) {
        child = pid
        if (pid !== undefined) tryWrite('spawned', { pid })
      },
      finished(error) {
        if (isFinished) return
        isFinished = true
        const code = errorCodeOf(error)
        tryWrite('finished', {
          pid: child,
          result: error ? 'failed' : 'ok',
          ...(code !== undefined && { error_code: code }),
        })
      },
    }
  }

  return {
    /** Whose overlay attempt the commands from now on belong to. */
    setTraceAttemptSource(source: () => string | null) {
      attemptSource = source
    },

    openHelperCommandTrace,

    async spawnTracedHelperCommand(
      command: HelperCommand,
      run: ProcessRunner,
      file: string,
      args: string[],
      options: RunOptions,
    ): Promise<RunResult> {
      const trace = openHelperCommandTrace(command)
      const native = trace?.nativeEnvironment
      const result = await run(file, args, {
        ...options,
        ...(native && { env: { ...(options.env ?? env), ...native } }),
        onSpawn: (pid) => trace?.spawned(pid),
      })
      trace?.finished(result.error)
      return result
    },
  }
}
