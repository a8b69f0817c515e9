/** Checks for a newer version of this client, downloads it and installs it. */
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
