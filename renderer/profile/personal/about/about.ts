import { onScopeDispose, ref, shallowRef } from 'vue'
import type { AppInfo } from '../../../../bridge'
import { bridge } from '../../../core/bridge'
import { useLatest } from '../../../core/data'
import {
  checkForUpdate,
  openInstallerDownload,
  updateCheckError,
  updateChecking,
  updateInstallerArtifact,
  updateRelease,
} from '../../../core/updates'

const LATEST_SHOWN_MS = 3000

/** Information about this client, its updates, and what happens when its window is closed. */
export function useAbout() {
  const info = shallowRef<AppInfo | null>(null)
  bridge()
    .app.info()
    .then((known) => (info.value = known))
    .catch(() => {})

  return {
    info,
    diagnosticUploadOpen: ref(false),
    ...useHideToTray(),
    ...useUpdateCheck(() => info.value?.platform),
  }
}

function useHideToTray() {
  const hideToTray = ref(true)
  let chosen = false
  bridge()
    .prefs.get()
    .then((prefs) => {
      if (!chosen) hideToTray.value = prefs.hideToTray
    })
    .catch(() => {})

  function setHideToTray(on: boolean) {
    chosen = true
    hideToTray.value = on
    bridge()
      .prefs.set({ hideToTray: on })
      .catch(() => {})
  }
  return { hideToTray, setHideToTray }
}

function useUpdateCheck(platform: () => string | undefined) {
  const showLatestVersion = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  const latest = useLatest()
  onScopeDispose(() => clearTimeout(timer))

  /** Checks for an update. With Ctrl, or Command on macOS, includes versions that aren't public yet. */
  async function checkUpdate({ ctrlKey, metaKey }: MouseEvent) {
    if (updateChecking.value) return
    clearTimeout(timer)
    showLatestVersion.value = false
    const run = latest.begin()
    const internal = (platform() === 'win32' && ctrlKey) || (platform() === 'darwin' && metaKey)
    const release = await checkForUpdate('manual', internal ? 'internal' : undefined)
    if (run.aborted || !release || release.update_available) return
    showLatestVersion.value = true
    timer = setTimeout(() => (showLatestVersion.value = false), LATEST_SHOWN_MS)
  }

  return {
    showLatestVersion,
    checkUpdate,
    updateChecking,
    updateError: updateCheckError,
    updateResult: updateRelease,
    updateArtifact: updateInstallerArtifact,
    openUpdateDownload: openInstallerDownload,
  }
}
