import { app } from 'electron'
import type { AppInfo } from '../../bridge'
import type { Services } from './services'

/** What the page tells the platform and the user about this client and its machine. */
export async function appInfo(services: Services): Promise<AppInfo> {
  const { overlays, preferences } = services
  const { updateChannel, deviceId } = preferences.getPreferences()
  const [overlayInfo, deviceHash] = await Promise.all([services.overlayInfo(), services.getDeviceHash()])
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
    overlayInfo,
    deviceId,
    deviceHash,
    matchCaptureAudio: services.matchCaptureAudio,
  }
}
