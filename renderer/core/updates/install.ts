import { siteLinks } from '@vostrala/site'
import { bridge } from '../bridge'
import { canAutoUpdate, finding, updaterState, updateInstallerArtifact } from './state'

let download: Promise<void> | null = null

/** Downloads the new version in the background. If this can't be done, the browser downloads its installer. */
export function downloadUpdate(): Promise<void> {
  // A second click shares the running download: a call of its own would return too early and open the browser.
  download ??= fetchUpdate().finally(() => (download = null))
  return download
}

async function fetchUpdate(): Promise<void> {
  if (canAutoUpdate.value) {
    const { update } = bridge()
    const state = await (finding.value?.useInternalFeed ? update.downloadInternal() : update.download())
    updaterState.value = state
    if (state.status === 'downloaded') return
  }
  await openInstallerDownload()
}

export async function openInstallerDownload(): Promise<void> {
  const address = updateInstallerArtifact.value?.download_url
  // The public download page, which would open otherwise, has no installers for this edition.
  if (!address && finding.value?.machine.variant === 'wandertuft')
    throw new Error('此版本尚无匹配的 Wandertuft 安装包，请从后台客户端版本页面获取')
  await bridge().app.openExternal(address || siteLinks.download)
}

/** Restarts the client with the downloaded version. */
export const installUpdate = () => bridge().update.install()
export const quitApp = () => bridge().app.quit()
