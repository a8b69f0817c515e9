import { findBrowser } from '../../scripts/browser.mjs'

/** How the launcher wants the shell to run; it travels in one environment variable. */
export interface ShellSettings {
  browser: string | null
  headless: boolean
  /** For other programs that look into the pages; 0 takes any free port. */
  debugPort: number
  /** What the client takes this system for; what it is when absent. */
  platform?: NodeJS.Platform
  /** The resources of an installed client; absent for one that runs from its repository. */
  installedResources?: string
  /** Host names that live on this machine, with their ports. */
  hosts: Record<string, number>
  /** What the local ports answer with. */
  certificate: { cert: string; spki: string } | null
  /** What pages find in local storage at their first start. */
  localStorage: Record<string, string>
  /** A WAV file that the microphone hears over and over; it beeps when absent. */
  microphone?: string
  /** Where pages get their scripts; absent in unit tests, which build them when a window opens. */
  build: string | null
  /** Someone answers dialogs and reads what was recorded. Otherwise dialogs are cancelled and what happens is printed. */
  isWatched: boolean
}

/** Says on the console what nobody reads from the record. */
export function tell(text: string) {
  if (!settings.isWatched) console.log(`[shell] ${text}`)
}

export const settingsVariable = 'VOSTRALA_SHELL_SETTINGS'

function read(): ShellSettings {
  const given = process.env[settingsVariable]
  if (given) return JSON.parse(given) as ShellSettings
  return {
    browser: findBrowser(),
    headless: true,
    debugPort: 0,
    hosts: {},
    certificate: null,
    localStorage: {},
    build: null,
    isWatched: true,
  }
}

export const settings = read()

/** The system that really runs below. */
export const host = process.platform
// Here, because everyone imports this first: some look at the platform while they load.
if (settings.platform) Object.defineProperty(process, 'platform', { value: settings.platform })
