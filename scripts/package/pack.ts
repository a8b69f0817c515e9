import { build, createTargets, Platform } from 'electron-builder'
import { root } from '../root'
import type { System } from './components'
import { packageConfiguration, type PackageSettings } from './configuration'
import { writeLaunchDaemon } from './launch-daemon'
import { writeLicences } from './licences'

const platforms = { windows: Platform.WINDOWS, mac: Platform.MAC }

/**
 * Packs the last build of the client into installers. If `shell` names an unpacked desktop shell, makes only the folder
 * of an installed client, without an installer.
 */
export async function pack(systems: System[], settings: PackageSettings, shell?: string) {
  const chosen = systems.map((system) => platforms[system])
  await Promise.all([writeLaunchDaemon(settings.output), writeLicences(settings.output)])
  return build({
    projectDir: root,
    config: { ...packageConfiguration(settings), electronDist: shell },
    targets: shell ? createTargets(chosen, 'dir', 'x64') : createTargets(chosen),
    publish: 'never',
  })
}
