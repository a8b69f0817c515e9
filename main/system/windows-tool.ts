import path from 'node:path'

/** Returns the full path of a Windows tool, so that no program of the same name in PATH is started instead. */
export const windowsTool = (env: NodeJS.ProcessEnv, ...program: string[]): string =>
  path.win32.join(env.SystemRoot || 'C:\\Windows', 'System32', ...program)
