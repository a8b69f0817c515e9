/*
 * Imitates the voice store on top of the tour's own state. Nothing is recorded or sent: the
 * microphone, speakers and channel name are derived from the world's refs, so they follow the
 * scripts and the team choice. Functions that change state are guarded and do nothing once the
 * scope has ended.
 */
import { computed, ref } from 'vue'
import { demoName, SELF } from '../demo/people'
import { ROOM } from '../demo/room'
import { refused } from './guards'
import type { TourVoice, TourWorld } from './world'

export function createTourVoice(world: Omit<TourWorld, 'voice'>): TourVoice {
  const { roster, roomTeams, deafened, isSpeaking, guarded } = world
  const { mic, participantVolumes } = world.state

  const setMic = guarded((on: boolean) => {
    mic.value = on
    if (on) deafened.value = false
  })
  // Deafening also mutes, but ending it doesn't turn the microphone back on.
  const setDeaf = guarded((deaf: boolean) => {
    deafened.value = deaf
    if (deaf) mic.value = false
  })

  return {
    roomId: ref(ROOM),
    status: ref('connected'),
    micEnabled: mic,
    micPending: ref(null),
    canPublish: ref(true),
    deafened,
    switchingTeams: ref(false),
    notice: ref(null),
    gateLevel: ref(null),
    pushToTalkAvailability: ref('ready'),
    channelName: computed(
      () => roomTeams.teams.value.find(({ id }) => id === roomTeams.teamId(SELF))?.name ?? '公共语音',
    ),
    speakers: computed(() =>
      isSpeaking.value
        ? [{ identity: 'teaching-self', userId: SELF, name: demoName(SELF), local: true }]
        : [],
    ),
    participants: computed(() =>
      roster.value.map(({ user_id }) => ({
        user_id,
        mic: user_id === SELF && mic.value,
        deaf: false,
      })),
    ),
    isSpeaking: (userId) => userId === SELF && isSpeaking.value,
    // The promise resolves even after the scope's end, when the guarded call does nothing.
    toggleMic: async (on) => setMic(on),
    setDeaf: async (deaf) => setDeaf(deaf),
    participantVolume: (userId) => participantVolumes.value.get(userId) ?? 100,
    setParticipantVolume: guarded((userId: number, volume: number) => {
      // Limits the volume to 0 to 200, so 250 is kept as 200. The map is then copied, because the
      // shallow ref only notices a new one.
      const kept = Math.min(Math.max(volume, 0), 200)
      participantVolumes.value = new Map(participantVolumes.value).set(userId, kept)
    }),
    trace() {},
    notify: refused,
  }
}
