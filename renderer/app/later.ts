import type { RoomMember } from '@vostrala/api/records/rooms'
import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import { reactive, readonly, ref } from 'vue'
import type { Router } from 'vue-router'
import { personNickname } from './directories'

/**
 * What the page's frame needs of features that are still to come. Each entry does nothing by itself; the feature named
 * above it takes its place, under the same name.
 */

type Stop = () => void

// Rooms: the join gate with its prompts.
export {
  backToPasswordPrompt,
  confirmStaffJoin,
  gateRoomEntry,
  membershipPrompt,
  passwordPrompt,
  roomGateError,
  staffConfirmPrompt,
} from '../rooms/entry'

// Rooms: asks about a join code that was copied elsewhere.
export const watchClipboardJoinCode: (router: Router) => Stop = () => () => {}

// Rooms: takes a new lease for the room's network at once.
export const renewRoomLeaseNow = (): void => {}

// Rooms: the store that keeps the active room's detail loaded.
const roomSocial = reactive({ members: [] as RoomMember[] })
export const useRoomSocial = () => roomSocial

// Voice: the session store and the room's teams.
const voice = reactive({
  roomId: null as number | null,
  status: 'idle',
  speakers: [] as { userId: number }[],
  micEnabled: false,
  /** The account's phone is to stand in for a missing microphone. */
  phoneVoiceOpen: false,
  toggleMic: (_on: boolean): void => {},
})
export const useVoice = () => voice
const roomTeams = reactive({ snapshot: null as RoomTeamsSnapshot | null })
export const useRoomTeams = () => roomTeams

// Chat: conversations, friends' remarks, the catalogue of games.
export const startChatSync: (options: { notifications: boolean }) => void = () => {}
export const unreadCount = (): number => 0
export const displayName = (userId: number): string => personNickname(userId) ?? '玩家'
export const loadCatalog = (): Stop => () => {}

// Clubs: the alarm before a membership runs out in a room.
export const watchMembershipAlarm = (): Stop => () => {}

// Tours: what is open, and the watch that starts the tour through the client.
export const softwareOnboardingActive = readonly(ref(false))
export const roomOnboardingOpen = readonly(ref(false))
export const finishSoftwareOnboarding: (completed?: boolean) => void = () => {}
export const finishRoomOnboarding: (completed?: boolean) => void = () => {}
export const watchSoftwareOnboarding: (
  userId: () => number | undefined,
  mayStart: () => boolean,
  includeEvents: () => boolean,
) => void = () => {}
