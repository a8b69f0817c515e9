import { mkdirSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { settingsVariable } from './settings'

// A unit test that asks for the folder must never get the developer's own.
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

/** The folders that the shell names, before anyone has set one. */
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

/** The browser and the lock need the folder to be there; the shell makes it early as well. */
export function ensureFolder(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}
