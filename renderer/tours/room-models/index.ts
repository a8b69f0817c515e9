import type { TeachingView } from '../../teaching/schemas'
import type { TourLayer } from '../scope/world'
import { chatPanel } from './chat-panel'
import { inviteDialog } from './invite-dialog'
import { networkSettings } from './network-settings'
import { profileView } from './profile-view'
import { roomView } from './room-view'
import { socialPreferencesSettings } from './social-preferences-settings'
import { socialView } from './social-view'
import { themeToggle } from './theme-toggle'
import { voiceBar } from './voice-bar'
import { voiceSettings } from './voice-settings'

/** The views of a room and of what stands around it. Both tours show them on these models. */
export const roomLayers: Partial<Record<TeachingView, TourLayer>> = {
  RoomView: roomView,
  ProfileView: profileView,
  SocialView: socialView,
  VoiceBar: voiceBar,
  VoiceSettings: voiceSettings,
  InviteDialog: inviteDialog,
  ChatPanel: chatPanel,
  SocialPreferencesSettings: socialPreferencesSettings,
  NetworkSettings: networkSettings,
  ThemeToggle: themeToggle,
}
