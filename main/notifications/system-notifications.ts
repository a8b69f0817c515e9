import type { Notification } from 'electron'
import type { NotificationItem } from '../../bridge'

const MOST_SHOWN = 32

/** The operating system's own notifications, one for each conversation. */
export function createSystemNotifications(
  Shown: typeof Notification,
  clicked: (item: NotificationItem) => void,
) {
  const shown = new Map<number, { item: NotificationItem; notification: Notification }>()

  function close(conversationId: number) {
    const entry = shown.get(conversationId)
    shown.delete(conversationId)
    entry?.notification.close()
  }

  return {
    /** Shows a notification. Returns false if the operating system doesn't support any. */
    show(item: NotificationItem): boolean {
      if (!Shown.isSupported()) return false
      const { conversationId, title, body, silent } = item
      close(conversationId)
      const notification = new Shown({ title, body, silent })
      const isCurrent = () => shown.get(conversationId)?.notification === notification
      notification.on('click', () => {
        if (isCurrent()) clicked(item)
      })
      notification.on('failed', (_event, error) => {
        console.warn('[notifications] 系统通知失败', error)
        if (isCurrent()) shown.delete(conversationId)
      })
      shown.set(conversationId, { item, notification })
      if (shown.size > MOST_SHOWN) close(shown.keys().next().value!)
      notification.show()
      return true
    },

    /** Closes the conversation's notification, unless it shows a message after `seq`. */
    read(conversationId: number, seq = Infinity) {
      const entry = shown.get(conversationId)
      if (entry && entry.item.seq <= seq) close(conversationId)
    },

    clear() {
      for (const conversationId of shown.keys()) close(conversationId)
    },
  }
}
