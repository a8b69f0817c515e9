export type Theme = 'auto' | 'light' | 'dark'
export type NotificationMode = 'custom' | 'system' | 'off'
export type NotificationCorner = 'bottom-left' | 'bottom-right' | 'top-left' | 'top-right'

export interface NotificationPrefs {
  mode: NotificationMode
  corner: NotificationCorner
}

export const defaultNotificationPrefs: NotificationPrefs = { mode: 'custom', corner: 'bottom-right' }

/** How long a notification card stays, in milliseconds. The time is paused while the pointer is on the card. */
export const notificationLifetime = 8000

const modes: readonly unknown[] = ['custom', 'system', 'off']
const corners: readonly unknown[] = ['bottom-left', 'bottom-right', 'top-left', 'top-right']

/** A field with an unknown value takes its default. */
export function normalizeNotificationPrefs(value: unknown): NotificationPrefs {
  const { mode, corner } = Object(value) as Partial<NotificationPrefs>
  return {
    mode: modes.includes(mode) ? mode! : defaultNotificationPrefs.mode,
    corner: corners.includes(corner) ? corner! : defaultNotificationPrefs.corner,
  }
}

export interface VoiceWidgetPrefs {
  enabled: boolean
  hideWhenSilent: boolean
  clickThrough: boolean
  transparent: boolean
}

export interface SavedAccount {
  id: number
  nickname: string
  avatar_url: string
  token: string
}

/** The settings and accounts in preferences.json. The file also holds window places and hashes to resume sessions. */
export interface Preferences {
  notifications: NotificationPrefs
  theme: Theme
  /** Whether closing the main window only hides it, while the client stays in the tray. */
  hideToTray: boolean
  voiceWidget: VoiceWidgetPrefs
  trayHintShown: boolean
  token: string | null
  /** In the order in which the sign-in page offers them. */
  accounts: SavedAccount[]
  deviceId: string
  updateChannel: string
  skippedVersion: string | null
  gamePaths: Record<string, string>
}
