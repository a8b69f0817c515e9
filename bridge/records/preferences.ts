export type Theme = 'auto' | 'light' | 'dark'
export type NotificationMode = 'custom' | 'system' | 'off'
export type NotificationCorner = 'bottom-left' | 'bottom-right' | 'top-left' | 'top-right'

export interface NotificationPrefs {
  mode: NotificationMode
  corner: NotificationCorner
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

/** Everything the client remembers on this machine, apart from window places and resume hashes. */
export interface Preferences {
  notifications: NotificationPrefs
  theme: Theme
  /** Closing the main window hides it to the tray. */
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
