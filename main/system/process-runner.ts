import { execFile } from 'node:child_process'

export interface RunOptions {
  /** Milliseconds after which the program is killed. */
  timeout: number
  /** Bytes of output after which it is killed. */
  maxBuffer?: number
  /** `latin1` keeps every byte of the tools that write in the system's own code page. */
  encoding?: 'utf8' | 'latin1'
  signal?: AbortSignal
  /** Replaces the client's own environment. */
  env?: NodeJS.ProcessEnv
  onSpawn?: (pid: number | undefined) => void
}

export interface RunError {
  message: string
  /** The exit code, or the system's name of what went wrong. */
  code?: string | number | null
  killed?: boolean
  signal?: string | null
}

/** What was printed is there after a failure too: several tools explain themselves on the error stream. */
export interface RunResult {
  error: RunError | null
  stdout: string
  stderr: string
}

/** Runs a program without a console window. Never rejects. */
export type ProcessRunner = (file: string, args: string[], options: RunOptions) => Promise<RunResult>

export const runProcess: ProcessRunner = (file, args, { onSpawn, signal, ...options }) => {
  // The run has a signal of its own, as Node.js never stops listening for a program that could not be started.
  const ending = new AbortController()
  const end = () => ending.abort()
  if (signal?.aborted) end()
  signal?.addEventListener('abort', end)
  return new Promise<RunResult>((resolve) => {
    try {
      const child = execFile(
        file,
        args,
        { encoding: 'utf8', ...options, signal: ending.signal, windowsHide: true },
        (error, stdout, stderr) => resolve({ error, stdout, stderr }),
      )
      // Nothing is ever sent, and some of Windows' tools don't end before their input does.
      child.stdin?.end()
      onSpawn?.(child.pid)
    } catch (error) {
      // Some refusals of the system (EPERM by a virus scanner) are thrown instead of reported.
      resolve({ error: error as RunError, stdout: '', stderr: '' })
    }
  }).finally(() => signal?.removeEventListener('abort', end))
}
