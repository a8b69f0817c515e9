/*
 * Answers whether a given key or mouse button is down at this moment, by asking a native module
 * loaded once when the reader is created. Codes are translated into the system's own numbers
 * through the shared key table. The reader keeps no state between calls, so callers have to poll
 * it.
 */
import { createRequire } from 'node:module'
import path from 'node:path'
import type { VoiceKeyState } from '../../bridge'
import { mouseButtonIndex, voiceKeys, type VoiceKeyCode } from '../../bridge/records/voice-keys'

/** The native module, which sees keys and mouse buttons whichever program has the focus. */
interface KeyModule {
  isKeyDown(code: number): unknown
  isMouseDown(button: number): unknown
  canReadKeys(): unknown
  requestKeyAccess(): void
}

export interface KeyStateReader {
  availability(): VoiceKeyState['availability']
  /**
   * May throw if the native call does; the poller catches that and reports the key as unavailable.
   */
  pressed(code: VoiceKeyCode): boolean
  requestAccess(): void
}

const FUNCTIONS = ['isKeyDown', 'isMouseDown', 'canReadKeys', 'requestKeyAccess'] as const

interface Deps {
  platform: NodeJS.Platform
  resources: string
  load?: (file: string) => unknown
}

/** Creates the reader. If the native module can't be loaded, it says "unavailable", and no key is ever pressed. */
export function createKeyStateReader({
  platform,
  resources,
  load = createRequire(import.meta.url),
}: Deps): KeyStateReader {
  const system = platform === 'darwin' || platform === 'win32' ? platform : null

  function loadModule(): KeyModule | null {
    if (!system) return null
    try {
      const loaded = load(path.join(resources, `keystate-${system}.node`)) as KeyModule
      // A module that lacks one function is treated as not loaded, so the methods below needn't
      // check each function.
      return FUNCTIONS.every((name) => typeof loaded[name] === 'function') ? loaded : null
    } catch {
      return null
    }
  }
  const native = loadModule()

  return {
    availability() {
      if (!native) return 'unavailable'
      try {
        return native.canReadKeys() ? 'ready' : 'permission-required'
      } catch {
        return 'unavailable'
      }
    },
    pressed(code) {
      if (!native || !system) return false
      const button = mouseButtonIndex(code)
      // Compared with null because 0 is a valid index: `MouseLeft` is button 0.
      if (button !== null) return native.isMouseDown(button) === true
      const key = voiceKeys.get(code)
      // The check is on the table entry, not on its number, since `KeyA` has the code 0 on macOS.
      return key !== undefined && native.isKeyDown(key[system]) === true
    },
    requestAccess: () => native?.requestKeyAccess(),
  }
}
