import type { Theme } from './preferences'

export interface VoiceKeyState {
  code: string | null
  pressed: boolean
  availability: 'unavailable' | 'ready' | 'permission-required'
}

export interface VoiceWidgetPerson {
  userId: number
  name: string
  avatarUrl: string
  speaking: boolean
}

export interface VoiceWidgetUpdate {
  people: VoiceWidgetPerson[]
  connected: boolean
  roomJoined: boolean
}

export interface VoiceWidgetState extends VoiceWidgetUpdate {
  revision: number
  /** An update has arrived since the main window's page loaded. */
  sourceReady: boolean
  hideWhenSilent: boolean
  transparent: boolean
  hoverBackground: boolean
  /** By user id as text, or `empty` for the row shown when nobody is there. */
  textTones: Record<string, 'light' | 'dark'>
  theme: Theme
}

export type ScreenPermission = 'granted' | 'required' | 'unsupported'
