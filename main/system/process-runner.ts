import { execFile } from 'node:child_process'

export interface RunOptions {
  /** Milliseconds after which the program is killed. */
  timeout: number
  /** Bytes of output after which the program is killed. Default: 1 MiB. */
  maxBuffer?: number
  /** `latin1` keeps every byte as it is, for tools that write in the system's own code page. */
  encoding?: 'utf8' | 'latin1'
  signal?: AbortSignal
  /** Replaces the client's own environment. */
  env?: NodeJS.ProcessEnv
  onSpawn?: (pid: number | undefined) => void
}

export interface RunError {
  message: string
  /** The exit code, or the system's name of the error, such as "ENOENT". */
  code?: string | number | null
  killed?: boolean
  signal?: string | null
}

/** The output is kept after a failure too, because several tools print the reason on the error stream. */
export interface RunResult {
  error: RunError | null
  stdout: string
  stderr: string
}

/** Runs a program without a console window. Never rejects. */
export type ProcessRunner = (file: string, args: string[], options: RunOptions) => Promise<RunResult>

export const runProcess: ProcessRunner = (file, args, { onSpawn, signal, ...options }) => {
  // If a program can't be started, Node.js leaves a listener on the signal, so each run gets a signal of its own.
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
      // Closes the input, which isn't used: some of Windows' tools don't end before their input is closed.
      child.stdin?.end()
      onSpawn?.(child.pid)
    } catch (error) {
      // Some errors of the system, such as EPERM caused by a virus scanner, are thrown instead of reported.
      resolve({ error: error as RunError, stdout: '', stderr: '' })
    }
  }).finally(() => signal?.removeEventListener('abort', end))
}
