import { chatPanel } from './chat-panel'
import { clubsView } from './clubs-view'
import { eventDetailView } from './event-detail-view'
import { eventsView } from './events-view'
import { growthView } from './growth-view'
import { inviteDialog } from './invite-dialog'
import { leaderboardView } from './leaderboard-view'
import { lobbyView } from './lobby-view'
import { networkSettings } from './network-settings'
import { playerDialog } from './player-dialog'
import { profileView } from './profile-view'
import { roomList } from './room-list'
import { roomView } from './room-view'
import { sideNav } from './side-nav'
import { socialPreferencesSettings } from './social-preferences-settings'
import { socialView } from './social-view'
import { themeToggle } from './theme-toggle'
import { voiceBar } from './voice-bar'
import { voiceSettings } from './voice-settings'

export type { TeachingModelSchema } from './schema'

/**
 * Every member that a view takes from its model, for each view that a tour can show. A live model returns at least
 * these names and the view reads no others, so the same view runs on a tour's demo data.
 */
export const teachingModelSchemas = {
  ChatPanel: chatPanel,
  ClubsView: clubsView,
  EventDetailView: eventDetailView,
  EventsView: eventsView,
  GrowthView: growthView,
  InviteDialog: inviteDialog,
  LeaderboardView: leaderboardView,
  LobbyView: lobbyView,
  NetworkSettings: networkSettings,
  PlayerDialog: playerDialog,
  ProfileView: profileView,
  RoomList: roomList,
  RoomView: roomView,
  SideNav: sideNav,
  SocialPreferencesSettings: socialPreferencesSettings,
  SocialView: socialView,
  ThemeToggle: themeToggle,
  VoiceBar: voiceBar,
  VoiceSettings: voiceSettings,
}

export type TeachingView = keyof typeof teachingModelSchemas

/** More members that views read. They have no default: the tours' layers in `tours/room-models/` supply them. */
interface SuppliedMembers {
  RoomView: 'memberMeasuring' | 'memberNodeGrade'
}

/** Every name that a view may read from its model. */
export type ModelMember<View extends TeachingView> =
  | keyof (typeof teachingModelSchemas)[View]['fields']
  | (typeof teachingModelSchemas)[View]['actions'][number]
  | SuppliedMembers[View & keyof SuppliedMembers]
