import type { MessageNotification, NotificationItem } from '../../bridge'
import { notificationLifetime } from '../../bridge/records/preferences'

const MOST_ITEMS = 3
const MOST_CONVERSATIONS = 512

/** The notifications that wait to be noticed: newest first, one for each conversation. Times are the caller's. */
export function createNotificationQueue() {
  let items: NotificationItem[] = []
  /** By conversation, the last message that was shown or read, so that none is announced twice. */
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

    /** Null for a message that was seen before. */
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

    /** True when something has run out, or has got another time. */
    expire(now: number): boolean {
      const before = items
      const latest = now + notificationLifetime
      items = items.filter(({ expiresAt }) => expiresAt === null || expiresAt > now)
      // Somebody has put the clock back, and the card would stay for as long.
      const late = items.filter(({ expiresAt }) => expiresAt !== null && expiresAt > latest)
      for (const { id } of late) change(id, { expiresAt: latest })
      return items.length < before.length || late.length > 0
    },
  }
}
