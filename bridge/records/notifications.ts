import type { NotificationCorner, Theme } from './preferences'

export interface MessageNotification {
  userId: number
  conversationId: number
  seq: number
  title: string
  body: string
  kind: 'message' | 'invite' | 'mention'
  /** The system plays no sound with it. For some conversations, the page then plays its own. */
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
  /** When the card closes, in milliseconds since the epoch. Null while its time is paused. */
  expiresAt: number | null
  remainingMs: number
}

export interface NotificationCenterSnapshot {
  /** Rises with every change, so that a page can ignore a reply that is older than the latest push. */
  revision: number
  theme: Theme
  corner: NotificationCorner
  /** Newest first. */
  items: readonly NotificationItem[]
}

export interface NotificationCardSnapshot extends Omit<NotificationCenterSnapshot, 'items'> {
  /** Null when the card is closing or its item is gone. */
  item: NotificationItem | null
}
