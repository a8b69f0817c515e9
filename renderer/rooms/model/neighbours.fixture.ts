import { reactive } from 'vue'

// Replaces the `index.ts` of voice and chat in the room's tests, because their real stores would start sessions.

export const voice = reactive({
  roomId: null as number | null,
  micEnabled: false,
  participants: [] as { user_id: number; mic: boolean }[],
  isSpeaking: () => false,
  participantVolume: () => 100,
})
export const roomSocial = reactive({ error: '', busy: false, refresh: async () => {} })

export const useVoice = () => voice
export const useRoomTeams = () => ({ teams: [], teamId: () => 0, snapshot: {}, pending: false, error: '' })
export const useRoomSocial = () => roomSocial
export const PlayerDialog = { render: () => null }
