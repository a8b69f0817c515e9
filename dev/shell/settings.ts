import { findBrowser } from '../../scripts/browser.mjs'

/** How the launcher wants the shell to run. The launcher passes this in one environment variable. */
export interface ShellSettings {
  browser: string | null
  headless: boolean
  /** The port for programs that control the pages. 0 means any free port. */
  debugPort: number
  /** The client behaves as on this system. Default: the real one. */
  platform?: NodeJS.Platform
  /** The folder with an installed client's resources. Missing if the client runs from its repository. */
  installedResources?: string
  /** Host names that are served by local ports. */
  hosts: Record<string, number>
  /** The certificate of the servers at these ports. */
  certificate: { cert: string; spki: string } | null
  /** Entries for the local storage of the client's pages. Existing entries are kept. */
  localStorage: Record<string, string>
  /** A WAV file that the microphone plays in a loop. Default: a beep. */
  microphone?: string
  /** The folder with the built scripts for pages. Null in unit tests, which build them when a window opens. */
  build: string | null
  /** If true, dialogs wait for an answer through `desktop`. Otherwise they are cancelled, and events are printed. */
  isWatched: boolean
}

/** Prints an event, unless somebody reads it through `desktop`. */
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

/** The real system, even if the client believes that it runs on another one. */
export const host = process.platform
// Set in this file because it is imported first: some modules read the platform while they load.
if (settings.platform) Object.defineProperty(process, 'platform', { value: settings.platform })
