/** When this client asks for a newer one, what it found, and how the new one gets onto the machine. */
export { checkForUpdate, startUpdateChecks, stopUpdateChecks } from './checks'
export { downloadUpdate, installUpdate, openInstallerDownload, quitApp } from './install'
export type { ClientRelease } from './release'
export {
  canAutoUpdate,
  updateAvailable,
  updateCheckError,
  updateChecking,
  updateDialogOpen,
  updateDownloaded,
  updateDownloading,
  updateInstallerArtifact,
  updateMandatory,
  updatePercent,
  updateRelease,
  updaterState,
} from './state'
