/*
 * Builds one tour's demo world and the scope through which scenes, scripts and views use it. The
 * world holds the shared refs; the voice, the teams and the view models all work on these, so a
 * change made by a script shows in every model that reads it. One `active` flag governs the
 * scope's life: once it is false, guarded functions do nothing and no further model can be built.
 */
import { computed, reactive, ref, type Ref } from 'vue'
import type { TeachingContext } from '../../teaching'
import type { TeachingView } from '../../teaching/schemas'
import { demoConversations } from '../demo/chat'
import { demoAccount, demoPerson, ORANGE, SELF } from '../demo/people'
import { gameLogo } from '../demo/pictures'
import { demoRoom, ROOM } from '../demo/room'
import { roomLayers } from '../room-models'
import { createSoftwareTeaching } from '../software-models'
import { guardedWhile } from './guards'
import { blankModel, guardReads, sharedMembers } from './model'
import { createPresentation, createTourState } from './state'
import { closeAll, createPrepare } from './steps'
import { createTourTeams } from './teams'
import { createTourVoice } from './voice'
import type { TourRole, TourScope, TourWorld } from './world'

/**
 * Counts the scopes created so far, so that each gets its own id and searches by scope id don't
 * mix two tours.
 */
let scopes = 0

/**
 * The voice is added last because it is built from the rest of the world. The user counts as
 * speaking with the microphone on and not deafened; in push-to-talk mode the key must be held,
 * too.
 */
function createWorld(role: Ref<TourRole>, guarded: TourWorld['guarded']): TourWorld {
  const presentation = createPresentation()
  const state = createTourState()
  const deafened = ref(false)
  const room = computed(() => demoRoom(role.value === 'host' ? SELF : ORANGE))
  const world = {
    presentation,
    room,
    state,
    session: reactive(demoAccount()),
    roomTeams: createTourTeams(guarded),
    roster: computed(() => room.value.members),
    isHost: computed(() => role.value === 'host'),
    isSpeaking: computed(
      () =>
        state.mic.value && !deafened.value && (state.mode.value !== 'push-to-talk' || state.pressed.value),
    ),
    activeRoom: computed(() => (presentation.overview.value ? null : { id: ROOM, title: room.value.title })),
    conversations: demoConversations(room.value.title),
    deafened,
    testing: ref(false),
    inputVolume: ref(100),
    outputVolume: ref(100),
    guarded,
  }
  return { ...world, voice: createTourVoice(world) }
}

/** Creates the demo data and actions with which the real views run during a tour. */
export function createTeachingScope(initialRole: TourRole = 'member'): TourScope {
  const active = ref(true)
  const role = ref(initialRole)
  const guarded = guardedWhile(active)
  const world = createWorld(role, guarded)
  const software = createSoftwareTeaching(world)
  const { presentation, room, voice, roomTeams, state } = world

  function model(view: TeachingView, context: TeachingContext = {}) {
    if (!active.value) throw new Error('教学场景已结束')
    // Later layers replace members of the same name: first the schema's defaults, then the shared
    // members, the room layer if the view has one, and the software tour's members.
    return guardReads(view, {
      ...blankModel(view),
      ...sharedMembers(world),
      ...roomLayers[view]?.(world, context),
      ...software.models(view, context.props),
    })
  }

  return {
    id: `room-teaching-${++scopes}`,
    active,
    presentation,
    software,
    club: software.club,
    role,
    selfId: SELF,
    peerId: ORANGE,
    roomId: ROOM,
    room,
    person: demoPerson,
    gameLogo,
    voice,
    teams: roomTeams.snapshot,
    model,
    prepare: createPrepare(world),
    pressKey: guarded((down: boolean) => {
      // Pressing the key also turns the microphone on, but releasing it only clears `pressed`.
      if (state.mode.value !== 'push-to-talk' || state.recording.value) return
      state.pressed.value = down
      if (down) state.mic.value = true
    }),
    // `closeAll` isn't guarded, so it still works after `active` has become false.
    dispose() {
      active.value = false
      closeAll(world)
    },
    state,
  }
}
