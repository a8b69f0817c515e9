import type { BrowserWindow, Notification, Screen } from 'electron'
import type {
  MessageNotification,
  NotificationItem,
  NotificationTarget,
  SocialNavigation,
} from '../../bridge'
import type { PreferencesStore } from '../preferences'
import { createCards, type CardsDeps } from './cards'
import { createNotificationQueue } from './queue'
import { createSystemNotifications } from './system-notifications'

const EXPIRY_TICK = 100

interface Deps extends CardsDeps {
  electron: CardsDeps['electron'] & {
    Notification: typeof Notification
    screen: CardsDeps['electron']['screen'] & Pick<Screen, 'on'>
  }
  preferences: Pick<PreferencesStore, 'getPreferences'>
  openSocial: (navigation: SocialNavigation) => void
}

export type Notifications = ReturnType<typeof createNotifications>

/** Notifies the user of messages in conversations that they aren't looking at, by cards or through the system. */
export function createNotifications(deps: Deps) {
  const { electron, preferences, mainWindow, openSocial } = deps
  const queue = createNotificationQueue()
  const cards = createCards(deps, remove)
  const system = createSystemNotifications(electron.Notification, open)
  let target: NotificationTarget = { userId: null, enabled: false }
  let viewed: number | null = null
  let revision = 0
  let tick: NodeJS.Timeout | undefined

  const mode = () => preferences.getPreferences().notifications.mode
  let lastMode = mode()

  const isLookedAt = (conversationId: number) =>
    viewed === conversationId && (mainWindow()?.isFocused() ?? false)

  function stopTick() {
    clearInterval(tick)
    tick = undefined
  }

  function expire() {
    if (queue.expire(Date.now())) sync()
  }

  function sync() {
    const { theme, notifications } = preferences.getPreferences()
    const items = notifications.mode === 'custom' ? queue.items() : []
    cards.sync({ revision: ++revision, theme, corner: notifications.corner, items })
    if (items.length > 0) tick ??= setInterval(expire, EXPIRY_TICK)
    else stopTick()
  }

  function remove(id: string) {
    queue.remove(id)
    sync()
  }

  /** Removes the conversation's notifications up to the message `seq`, or all of them if `seq` is missing. */
  function markRead(conversationId: number, seq?: number) {
    if (seq === undefined) queue.removeConversation(conversationId)
    else queue.read(conversationId, seq)
    system.read(conversationId, seq)
    sync()
  }

  function open({ conversationId }: NotificationItem) {
    markRead(conversationId)
    openSocial({ view: 'messages', conversationId })
  }

  function clear() {
    stopTick()
    queue.clear()
    system.clear()
    cards.destroyAll()
  }

  function resetNotifications() {
    target = { userId: null, enabled: false }
    viewed = null
    clear()
  }

  const { screen } = electron
  screen.on('display-added', cards.restack)
  screen.on('display-removed', cards.restack)
  screen.on('display-metrics-changed', cards.restack)

  return {
    resetNotifications,

    /** Called for each new main window. */
    setupNotifications(window: BrowserWindow) {
      window.on('focus', () => {
        if (viewed !== null) markRead(viewed)
      })
      window.on('move', cards.restack)
      window.on('closed', resetNotifications)
      // `did-start-navigation` can't be used here: it also fires for links that open outside, while this page stays.
      window.webContents.on('did-navigate', resetNotifications)
    },

    /** Called after a change of the preferences. */
    applyNotificationPrefs() {
      if (mode() !== lastMode) clear()
      lastMode = mode()
      sync()
    },

    configure(next: NotificationTarget) {
      const isOther = next.userId !== target.userId
      if (isOther) viewed = null
      if (isOther || !next.enabled) clear()
      target = next
    },

    view(conversationId: number | null) {
      viewed = conversationId
      if (conversationId !== null && isLookedAt(conversationId)) markRead(conversationId)
    },

    markRead,

    /** Shows a notification. Returns false if the user doesn't get to see it. */
    show(notification: Required<MessageNotification>): boolean {
      const { userId, conversationId, seq } = notification
      if (!target.enabled || userId !== target.userId || mode() === 'off') return false
      if (isLookedAt(conversationId)) {
        markRead(conversationId, seq)
        return false
      }
      const isNew = !queue.has(conversationId)
      const now = Date.now()
      const item = queue.push(notification, now)
      if (!item) return false
      if (mode() === 'system') return system.show(item)
      // The item's time starts when its card is drawn. Otherwise a slow card would be gone before anybody has read it.
      if (isNew) queue.pause(item.id, now)
      sync()
      return true
    },

    /** Returns what the page in this window may ask for and do with its card, or null if the window shows no card. */
    cardOf(window: BrowserWindow | null) {
      const card = cards.of(window)
      if (!card) return null
      return {
        snapshot: () => cards.snapshotOf(card),
        ready(height: number, isStill: boolean) {
          if (card.isReady) return
          cards.markReady(card, height, isStill)
          queue.resume(card.id, Date.now())
          sync()
        },
        resize(height: number) {
          if (card.isReady) cards.resize(card, height)
        },
        hover(isInside: boolean) {
          if (!card.isReady) return
          if (isInside) queue.pause(card.id, Date.now())
          else queue.resume(card.id, Date.now())
          sync()
        },
        dismiss: () => remove(card.id),
        open() {
          const item = queue.find(card.id)
          if (item) open(item)
        },
      }
    },
  }
}
