import { runProcess, type ProcessRunner } from '../../system/process-runner'

/** The machine that is examined. Tests pass a simulated one. */
export interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  run: ProcessRunner
}

export const thisMachine: Machine = { platform: process.platform, env: process.env, run: runProcess }
