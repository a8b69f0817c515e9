import { app } from 'electron'
import type { AppInfo } from '../../bridge'
import { runProcess } from '../diagnostics/process-runner'
import { overlayInfo } from '../overlay'
import type { Services } from './services'

/** What the page tells the platform and the user about this client and its machine. */
export async function appInfo(services: Services): Promise<AppInfo> {
  const { helper, overlays, preferences } = services
  const { updateChannel, deviceId } = preferences.getPreferences()
  const [network, deviceHash] = await Promise.all([
    overlayInfo({
      host: helper.helperManager,
      resourceDir: helper.resourceDir,
      platform: process.platform,
      run: runProcess,
      recordProbeFailure: helper.probes.recordProbeFailure,
    }),
    services.deviceHash(),
  ])
  return {
    version: app.getVersion(),
    shellVersion: process.versions.electron ?? '',
    engineVersion: process.versions.chrome ?? '',
    scriptRuntimeVersion: process.versions.node,
    platform: process.platform,
    arch: process.arch,
    updateChannel,
    variant: 'offline',
    overlayBackends: overlays.roomOverlay.ids(),
    overlayInfo: network,
    deviceId,
    deviceHash,
    matchCaptureAudio: services.matchCaptureAudio,
  }
}
