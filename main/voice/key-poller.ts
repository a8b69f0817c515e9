import type { VoiceKeyState } from '../../bridge'
import type { VoiceKeyCode } from '../../bridge/records/voice-keys'
import type { KeyStateReader } from './key-reader'

const POLL_MS = 50
const POLLS_PER_AVAILABILITY = 20

export type VoiceKeyPoller = ReturnType<typeof createVoiceKeyPoller>

/** Reports the key at every poll, even if unchanged: the page only sends sound while it gets reports. */
export function createVoiceKeyPoller(reader: KeyStateReader, report: (state: VoiceKeyState) => void) {
  let timer: ReturnType<typeof setInterval> | undefined
  let code: VoiceKeyCode | null = null
  /** True once the key was seen up. A key that was already held before wasn't pressed in order to talk. */
  let armed = false
  let paused = false
  let availability: VoiceKeyState['availability'] = 'unavailable'

  const canRead = () => availability === 'ready' && !paused

  function isDown(): boolean {
    try {
      return code !== null && canRead() && reader.pressed(code)
    } catch {
      availability = 'unavailable'
      return false
    }
  }

  function poll(): VoiceKeyState {
    const down = isDown()
    if (!down) armed = canRead()
    const state = { code, pressed: down && armed, availability }
    report(state)
    return state
  }

  function stop() {
    clearInterval(timer)
    code = null
    armed = false
    report({ code, pressed: false, availability })
  }

  return {
    stop,
    configure(next: VoiceKeyCode | null): VoiceKeyState {
      stop()
      code = next
      availability = reader.availability()
      if (code !== null) {
        let polls = 0
        timer = setInterval(() => {
          if (++polls % POLLS_PER_AVAILABILITY === 0) availability = reader.availability()
          poll()
        }, POLL_MS)
        timer.unref()
      }
      return poll()
    },
    pause(isPaused: boolean) {
      paused = isPaused
      armed = false
      poll()
    },
  }
}
