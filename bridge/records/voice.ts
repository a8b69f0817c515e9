import type { Theme } from './preferences'

const NAMED_KEYS = /^(?:Space|Backquote|Minus|Equal|Backslash|Semicolon|Quote|Comma|Period|Slash)$/
const KEY_FAMILIES = /^(?:Key[A-Z]|Digit\d|F(?:[1-9]|1[0-2])|(?:Shift|Control|Alt|Bracket)(?:Left|Right))$/
const MOUSE_BUTTONS = /^Mouse(?:Left|Middle|Right|Back|Forward)$/

/** The keys and buttons that push-to-talk can listen to, as keyboard events name them. */
export const isVoiceKeyCode = (value: unknown): value is string =>
  typeof value === 'string' && [NAMED_KEYS, KEY_FAMILIES, MOUSE_BUTTONS].some((codes) => codes.test(value))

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
