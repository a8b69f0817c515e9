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

/** The demo models for the view of a room and the views around it. Both tours use them. */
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
