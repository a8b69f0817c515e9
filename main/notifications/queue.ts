import type { MessageNotification, NotificationItem } from '../../bridge'
import { notificationLifetime } from '../../bridge/records/preferences'

const MOST_ITEMS = 3
const MOST_CONVERSATIONS = 512

/** The current notifications: one for each conversation, newest first. The caller passes the time as `now`, in ms. */
export function createNotificationQueue() {
  let items: NotificationItem[] = []
  /** The `seq` of each conversation's last message that was shown or read, so that no message is announced twice. */
  const seen = new Map<number, number>()
  let count = 0

  const seenIn = (conversationId: number) => seen.get(conversationId) ?? 0

  function touch(conversationId: number, seq: number) {
    seen.delete(conversationId)
    seen.set(conversationId, seq)
    if (seen.size > MOST_CONVERSATIONS) seen.delete(seen.keys().next().value!)
  }

  const find = (id: string) => items.find((item) => item.id === id)
  const change = (id: string, times: Partial<NotificationItem>) => {
    items = items.map((item) => (item.id === id ? { ...item, ...times } : item))
  }

  return {
    items: (): readonly NotificationItem[] => items,
    find,
    has: (conversationId: number) => items.some((item) => item.conversationId === conversationId),

    /** Adds a message to its conversation's item and returns the item. Returns null if the message was seen before. */
    push(notification: Required<MessageNotification>, now: number): NotificationItem | null {
      const { conversationId, seq } = notification
      if (seq <= seenIn(conversationId)) return null
      touch(conversationId, seq)
      const present = items.find((item) => item.conversationId === conversationId)
      const isPaused = present?.expiresAt === null
      const item: NotificationItem = {
        ...notification,
        id: present?.id ?? String(++count),
        count: (present?.count ?? 0) + 1,
        expiresAt: isPaused ? null : now + notificationLifetime,
        remainingMs: notificationLifetime,
      }
      items = [item, ...items.filter((other) => other !== present)].slice(0, MOST_ITEMS)
      return item
    },

    read(conversationId: number, seq: number) {
      touch(conversationId, Math.max(seq, seenIn(conversationId)))
      items = items.filter((item) => item.conversationId !== conversationId || item.seq > seq)
    },

    removeConversation(conversationId: number) {
      items = items.filter((item) => item.conversationId !== conversationId)
    },

    remove(id: string) {
      items = items.filter((item) => item.id !== id)
    },

    clear() {
      items = []
      seen.clear()
    },

    pause(id: string, now: number) {
      const expiresAt = find(id)?.expiresAt
      if (expiresAt) change(id, { expiresAt: null, remainingMs: Math.max(0, expiresAt - now) })
    },

    resume(id: string, now: number) {
      const item = find(id)
      if (item?.expiresAt === null) change(id, { expiresAt: now + item.remainingMs })
    },

    /** Removes items whose time has run out. Returns whether an item was removed or its `expiresAt` corrected. */
    expire(now: number): boolean {
      const before = items
      const latest = now + notificationLifetime
      items = items.filter(({ expiresAt }) => expiresAt === null || expiresAt > now)
      // If the system clock was set back by an hour, the card would otherwise stay for an hour longer.
      const late = items.filter(({ expiresAt }) => expiresAt !== null && expiresAt > latest)
      for (const { id } of late) change(id, { expiresAt: latest })
      return items.length < before.length || late.length > 0
    },
  }
}
