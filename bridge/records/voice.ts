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
  /** True once the main window's page has sent an update. */
  sourceReady: boolean
  hideWhenSilent: boolean
  transparent: boolean
  hoverBackground: boolean
  /** The tone of each row's text, by user id. The key `empty` stands for the row that is shown when nobody is there. */
  textTones: Record<string, 'light' | 'dark'>
  theme: Theme
}

export type ScreenPermission = 'granted' | 'required' | 'unsupported'
