import { createRequire } from 'node:module'
import path from 'node:path'
import { app } from 'electron'
import { clientResources } from '../runtime/paths'

/** Whoever can't reach the window any more starts the client with Shift held and gets it back where it began. */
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
