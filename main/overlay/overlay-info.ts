import { existsSync } from 'node:fs'
import type { OverlayInfo } from '../../bridge'
import type { CoreHost } from '../helper/core-status'
import type { ProcessRunner } from '../system/process-runner'
import { componentPath } from './backends/components'

const VERSION_LIMIT = { timeout: 3000, maxBuffer: 4096 }

interface OverlayInfoDeps {
  host: Pick<CoreHost, 'available' | 'helperBuild'>
  resourceDir: () => string
  platform: NodeJS.Platform
  run: ProcessRunner
  recordProbeFailure: (probe: string, error: unknown) => void
}

/** Returns which network components this machine has. Nothing is cached, because a repair may change them. */
export async function overlayInfo(deps: OverlayInfoDeps): Promise<OverlayInfo> {
  const { host, platform, run, recordProbeFailure } = deps
  const core = componentPath(deps.resourceDir(), platform, 'vostrala-netcore')
  const coreInstalled = existsSync(core)
  let coreVersion: string | null = null
  if (coreInstalled) {
    const { error, stdout } = await run(core, ['--version'], VERSION_LIMIT)
    if (error) recordProbeFailure('core_version', error)
    // The program puts its own name before the number.
    else coreVersion = stdout.trim().replace(/^(?:\S+\s+)?v?(?=\d)/, '') || null
  }
  const helperConnected = host.available()
  return {
    helperConnected,
    helperVersion: (helperConnected && host.helperBuild()) || null,
    coreInstalled,
    coreVersion,
  }
}
