import { runProcess, type ProcessRunner } from '../../system/process-runner'

/** What evidence is gathered on. */
export interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  run: ProcessRunner
}

export const thisMachine: Machine = { platform: process.platform, env: process.env, run: runProcess }
