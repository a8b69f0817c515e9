import { app } from 'electron'
import type { AppInfo } from '../../bridge'
import type { Services } from './services'

/** Returns the facts about this client and its machine, for the user and the platform. */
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
