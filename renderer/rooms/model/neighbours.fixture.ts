import { reactive } from 'vue'

// What the room's tests put in place of the front doors of voice and chat, whose stores would start sessions.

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
