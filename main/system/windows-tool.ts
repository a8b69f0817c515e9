import path from 'node:path'

/** Windows' own program, whatever lies in PATH or the current folder. */
export const windowsTool = (env: NodeJS.ProcessEnv, ...program: string[]): string =>
  path.win32.join(env.SystemRoot || 'C:\\Windows', 'System32', ...program)
