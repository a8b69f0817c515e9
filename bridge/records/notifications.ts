import type { NotificationCorner, Theme } from './preferences'

export interface MessageNotification {
  userId: number
  conversationId: number
  seq: number
  title: string
  body: string
  kind: 'message' | 'invite' | 'mention'
  silent?: boolean
  avatarUrl?: string
}

/** Only notifications for this user are shown, and only while enabled. */
export interface NotificationTarget {
  userId: number | null
  enabled: boolean
}

export interface NotificationItem extends Required<MessageNotification> {
  id: string
  /** How many notifications of the conversation were merged into this one. */
  count: number
  /** Milliseconds since the epoch, or null while paused. */
  expiresAt: number | null
  remainingMs: number
}

export interface NotificationCardSnapshot {
  revision: number
  theme: Theme
  corner: NotificationCorner
  /** Null when the card is closing or its item is gone. */
  item: NotificationItem | null
}
