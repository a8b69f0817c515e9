import path from 'node:path'
import { runProcess, type ProcessRunner } from '../../system/process-runner'

/** What evidence is gathered on. */
export interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  run: ProcessRunner
}

export const thisMachine: Machine = { platform: process.platform, env: process.env, run: runProcess }

/** Windows' own program, whatever lies in PATH or the current folder. */
export const windowsTool = (env: NodeJS.ProcessEnv, program: string): string =>
  path.win32.join(env.SystemRoot || 'C:\\Windows', 'System32', program)
