import path from 'node:path'
import { record } from './record'
import { settings } from './settings'

/**
 * Whether `keyModule` replaces this file: the native module that reads keys while other programs have the focus.
 * Without `desktop`, which presses the keys, the client would wait for keys that never come.
 */
export const isKeyModule = (file: string): boolean =>
  settings.isWatched && path.basename(file) === `keystate-${process.platform}.node`

const shiftKeys = () => (process.platform === 'darwin' ? [56, 60] : [160, 161])

function isHeld(held: Set<number>, code: unknown, limit: number): boolean {
  if (typeof code !== 'number' || !Number.isInteger(code) || code < 0 || code > limit)
    throw new TypeError(`${String(code)} is no number from 0 to ${limit}`)
  return record.canReadKeys && held.has(code)
}

export const keyModule = {
  isKeyDown: (code: unknown) => isHeld(record.heldKeys, code, 255),
  isMouseDown: (button: unknown) => isHeld(record.heldButtons, button, 4),
  isShiftDown: () => shiftKeys().some((code) => record.heldKeys.has(code)),
  canReadKeys: () => record.canReadKeys,
  /** Does nothing: the system's question stays open until `desktop.setKeyAccess` answers it. */
  requestKeyAccess() {},
}
