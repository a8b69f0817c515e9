import { teachingMessages } from '../demo/chat'
import { demoTeams } from '../demo/room'
import type { TourWorld } from './world'

const micOffSteps = ['welcome', 'launch', 'invite', 'chat', 'microphone', 'done']
const teamedSteps = ['activation', 'key']

/** Returns a function that sets the state from which a step of the room tour starts, whatever happened before. */
export function createPrepare(world: TourWorld) {
  const { state, roomTeams } = world
  return world.guarded((step: string) => {
    state.mic.value = !micOffSteps.includes(step)
    state.mode.value = step === 'key' ? 'push-to-talk' : 'off'
    state.gameLaunching.value = false
    closeAll(world)
    state.participantVolumes.value = new Map()
    state.chatDraft.value = ''
    state.messages.value = teachingMessages('room')
    roomTeams.snapshot.value = demoTeams(teamedSteps.includes(step) ? 1 : 0)
  })
}

/** Closes everything that is open or waits for the user. */
export function closeAll({ state, testing }: TourWorld): void {
  for (const flag of [state.recording, state.pressed, state.inviting, state.chatOpen, testing])
    flag.value = false
}
