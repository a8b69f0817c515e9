import { createRequire } from 'node:module'
import path from 'node:path'
import { app } from 'electron'
import { clientResources } from '../runtime/paths'

/** Whether Shift is held during the start. This resets the window's place, for users who can't reach the window. */
export function isShiftHeldAtLaunch(platform: NodeJS.Platform): boolean {
  if (platform !== 'darwin' && platform !== 'win32') return false
  try {
    const file = path.join(clientResources(app.isPackaged), `keystate-${platform}.node`)
    const keys = createRequire(import.meta.url)(file) as { isShiftDown: () => boolean }
    return keys.isShiftDown() === true
  } catch {
    return false
  }
}
