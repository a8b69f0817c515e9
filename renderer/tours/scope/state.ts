/*
 * Creates the refs for a tour's display and demo state, new ones at each call. The volumes and
 * messages are shallow refs: changing the map or array in place triggers no update, so writers
 * must assign a new one.
 */
import { ref, shallowRef } from 'vue'
import { teachingMessages } from '../demo/chat'
import type { TourState, TourWorld } from './world'

export const createPresentation = (): TourWorld['presentation'] => ({
  isMac: ref(false),
  socialWidth: ref(333),
  overview: ref(false),
  compact: ref(false),
  coachSpace: ref(0),
  profileCard: ref(false),
})

/** Starts from defaults, never from the user's own settings. */
export const createTourState = (): TourState => ({
  mic: ref(false),
  mode: ref('off'),
  talkKey: ref('KeyV'),
  recording: ref(false),
  pressed: ref(false),
  gameLaunching: ref(false),
  inviting: ref(false),
  chatOpen: ref(false),
  participantVolumes: shallowRef(new Map()),
  chatDraft: ref(''),
  messages: shallowRef(teachingMessages('room')),
})
