import { useTeachingScope, type RoomOnboardingStep } from '../../teaching'
import { dispatchTourEvent } from '../events'
import { useTourPlayback } from '../pointer/playback'
import type { TourScope } from '../scope/world'
import { roomTourScripts } from './scripts'
import { findRoomTargets } from './targets'

const MENUS = ['mic-button', 'team-picker', 'voice-mode', 'member-volume']

/** Plays the room tour's steps by name, each on fresh demo state. */
export function useRoomTourPlayer() {
  const scope = useTeachingScope() as TourScope | null
  if (!scope) throw new Error('引导播放器需要独立教学作用域')
  const { state, prepare } = scope
  const targets = findRoomTargets(scope.id)
  const scripts = roomTourScripts(scope, targets)
  const playback = useTourPlayback()

  function closeMenus() {
    for (const name of MENUS) {
      const button = targets.button(name)
      // A click by the pointer would also focus the button. This click leaves the focus in the card.
      if (button?.ariaExpanded === 'true')
        dispatchTourEvent(button, new MouseEvent('click', { bubbles: true, cancelable: true }))
    }
  }

  function cancel(hide = true) {
    playback.cancel(hide)
    if (state.pressed.value) state.mic.value = false
    for (const part of ['pressed', 'recording', 'chatOpen', 'gameLaunching', 'inviting'] as const)
      state[part].value = false
    closeMenus()
  }

  async function play(step: RoomOnboardingStep) {
    const script = scripts[step]
    cancel(!script)
    prepare(step)
    await playback.play(script ?? (async () => {}), !script)
  }

  return { ...playback, play, cancel }
}
