import { accessSync, constants, existsSync, realpathSync } from 'node:fs'
import path from 'node:path'

const KNOWN = [
  // This binary is tried before its wrapper script in `PATH`, which closes the pipes that control the browser.
  '/usr/lib/chromium/chromium',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
]
const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

/** Returns the path of the Chromium that shows the client's windows in place of the desktop shell, or null. */
export function findBrowser(env = process.env) {
  if (env.CHROMIUM_PATH) return existsSync(env.CHROMIUM_PATH) ? env.CHROMIUM_PATH : null
  for (const file of KNOWN) if (existsSync(file)) return file
  for (const folder of (env.PATH ?? '').split(path.delimiter)) {
    for (const name of NAMES) {
      const file = path.join(folder, name)
      try {
        accessSync(file, constants.X_OK)
        return realpathSync(file)
      } catch {
        // not in this folder
      }
    }
  }
  return null
}
