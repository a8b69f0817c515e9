import { mkdirSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { settingsVariable } from './settings'

// A temporary folder for unit tests, which must never change the developer's own data. Null outside unit tests.
const unitTestData = process.env[settingsVariable]
  ? null
  : path.join(os.tmpdir(), `vostrala-unit-${process.pid}`)
if (unitTestData) process.once('exit', () => rmSync(unitTestData, { recursive: true, force: true }))

function appData() {
  if (unitTestData) return unitTestData
  if (process.platform === 'win32') return process.env.APPDATA ?? path.join(os.homedir(), 'AppData/Roaming')
  if (process.platform === 'darwin') return path.join(os.homedir(), 'Library/Application Support')
  return process.env.XDG_CONFIG_HOME ?? path.join(os.homedir(), '.config')
}

/** Returns the folder that the shell uses for this name if the application hasn't set another one. */
export function standardPath(name: string, appName: string, userData: () => string): string {
  const inHome = (folder: string) => path.join(os.homedir(), folder)
  const folders: Record<string, () => string> = {
    home: os.homedir,
    appData,
    userData: () => path.join(appData(), appName),
    sessionData: userData,
    logs: () => path.join(userData(), 'logs'),
    crashDumps: () => path.join(userData(), 'Crashpad'),
    temp: os.tmpdir,
    exe: () => process.execPath,
    module: () => process.execPath,
    desktop: () => inHome('Desktop'),
    documents: () => inHome('Documents'),
    downloads: () => inHome('Downloads'),
    music: () => inHome('Music'),
    pictures: () => inHome('Pictures'),
    videos: () => inHome('Videos'),
  }
  const folder = folders[name]
  if (!folder) throw new Error(`Failed to get '${name}' path`)
  return folder()
}

/** Creates the folder if it is missing, because the browser and the lock need it. The shell also creates it early. */
export function ensureFolder(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}
