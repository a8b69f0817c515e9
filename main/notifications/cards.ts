import type { BrowserWindow, Rectangle, Screen } from 'electron'
import type { NotificationCardSnapshot, NotificationCenterSnapshot } from '../../bridge'
import type { Push } from '../ipc/push'
import type { RuntimeProfile } from '../runtime/profile'
import { isLeft, layoutNotificationCards } from './card-layout'
import { createCardWindow, INITIAL_HEIGHT, loadCardPage } from './card-window'
import { createMotion, type Pose } from './motion'

const MOST_WINDOWS = 3
const LOAD_LIMIT = 10_000
const MOVE = 440
const ENTER = { duration: 520, outwards: 90, lower: 10, opacity: 0.15 }
const LEAVE = { duration: 300, outwards: 76 }

export interface CardsDeps {
  electron: {
    BrowserWindow: typeof BrowserWindow
    screen: Pick<Screen, 'getDisplayMatching' | 'getPrimaryDisplay'>
  }
  platform: NodeJS.Platform
  profile: () => RuntimeProfile
  mainWindow: () => BrowserWindow | null
  push: Push
}

interface Card {
  /** The id of the `NotificationItem` that the card shows. */
  id: string
  window: BrowserWindow
  motion: ReturnType<typeof createMotion>
  /** True once the card's page has reported that it is drawn. The window stays hidden until then. */
  isReady: boolean
  isVisible: boolean
  isClosing: boolean
  height: number
  isStill: boolean
  /** The place where the card is or to which it is moving. Null until the card has been placed. */
  target: Rectangle | null
  loadTimer: NodeJS.Timeout
}

const samePlace = (a: Rectangle | null, b: Rectangle) =>
  a !== null && a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height

/** Shows each notification in its own window. Calls `lost` if a window fails to load or is closed from outside. */
export function createCards(
  { electron, platform, profile, mainWindow, push }: CardsDeps,
  lost: (id: string) => void,
) {
  const cards = new Map<string, Card>()
  let snapshot: NotificationCenterSnapshot = { revision: 0, theme: 'auto', corner: 'bottom-right', items: [] }

  function snapshotOf({ id, isClosing }: Card): NotificationCardSnapshot {
    const { items, ...look } = snapshot
    return { ...look, item: isClosing ? null : (items.find((item) => item.id === id) ?? null) }
  }

  const tell = (card: Card) => push(card.window.webContents, 'notification-card:state', snapshotOf(card))

  /** Moves a pose sideways, away from the screen's middle. */
  function outwards(pose: Pose, by: number): Pose {
    return { ...pose, x: pose.x + (isLeft(snapshot.corner) ? -by : by) }
  }

  function forget(card: Card) {
    clearTimeout(card.loadTimer)
    card.motion.stop()
    cards.delete(card.id)
  }

  function destroy(card: Card) {
    forget(card)
    card.window.destroy()
  }

  function fail(card: Card, error: unknown) {
    if (cards.get(card.id) !== card) return
    console.warn('[notifications] 提醒窗口加载失败', error)
    destroy(card)
    lost(card.id)
  }

  function create(id: string) {
    const window = createCardWindow(electron.BrowserWindow, platform)
    const card: Card = {
      id,
      window,
      motion: createMotion(window, { ...window.getBounds(), opacity: 1 }),
      isReady: false,
      isVisible: false,
      isClosing: false,
      height: INITIAL_HEIGHT,
      isStill: false,
      target: null,
      loadTimer: setTimeout(() => fail(card, new Error('提醒窗口就绪超时')), LOAD_LIMIT),
    }
    cards.set(id, card)
    window.webContents.on('render-process-gone', (_event, { reason }) => fail(card, new Error(reason)))
    window.on('closed', () => {
      if (cards.get(id) !== card) return
      forget(card)
      if (!card.isClosing) lost(id)
    })
    loadCardPage(window, profile()).catch((error: unknown) => fail(card, error))
  }

  function close(card: Card) {
    card.isClosing = true
    if (!card.isVisible) return destroy(card)
    tell(card)
    const away = { ...outwards(card.motion.pose(), LEAVE.outwards), opacity: 0 }
    card.motion.moveTo(away, card.isStill ? 0 : LEAVE.duration, () => destroy(card))
  }

  function place(card: Card, target: Rectangle) {
    const there = { ...target, opacity: 1 }
    const isMoving = !samePlace(card.target, target)
    card.target = target
    if (card.isReady && !card.isVisible) {
      card.isVisible = true
      const entry = { ...outwards(there, ENTER.outwards), y: there.y + ENTER.lower, opacity: ENTER.opacity }
      card.motion.moveTo(card.isStill ? there : entry, 0)
      card.window.showInactive()
      if (!card.isStill) card.motion.moveTo(there, ENTER.duration)
    } else if (isMoving) card.motion.moveTo(there, card.isVisible && !card.isStill ? MOVE : 0)
  }

  /** Arranges the cards again, on the screen that shows most of the main window. */
  function restack() {
    const { screen } = electron
    const main = mainWindow()
    const { workArea } = main ? screen.getDisplayMatching(main.getBounds()) : screen.getPrimaryDisplay()
    const standing = snapshot.items
      .map(({ id }) => cards.get(id))
      .filter((card): card is Card => card !== undefined && !card.isClosing)
    const heights = standing.map(({ height }) => height)
    const places = layoutNotificationCards(workArea, snapshot.corner, heights)
    for (const [index, card] of standing.entries()) place(card, places[index]!)
  }

  return {
    restack,
    snapshotOf,

    sync(next: NotificationCenterSnapshot) {
      snapshot = next
      const listed = new Set(next.items.map(({ id }) => id))
      for (const card of cards.values()) if (!listed.has(card.id) && !card.isClosing) close(card)
      for (const id of listed) {
        if (cards.has(id)) continue
        const leaving = [...cards.values()].find(({ isClosing }) => isClosing)
        if (cards.size >= MOST_WINDOWS && leaving) destroy(leaving)
        create(id)
      }
      restack()
      for (const card of cards.values()) if (card.isReady && !card.isClosing) tell(card)
    },

    /** Returns the card that this window shows, or null if there is none or the card is closing. */
    of(window: BrowserWindow | null): Card | null {
      return [...cards.values()].find((card) => card.window === window && !card.isClosing) ?? null
    },

    /** Called when the card's page has drawn itself. The next `sync` then shows the window. */
    markReady(card: Card, height: number, isStill: boolean) {
      clearTimeout(card.loadTimer)
      Object.assign(card, { isReady: true, height, isStill })
    },

    resize(card: Card, height: number) {
      if (card.height === height) return
      card.height = height
      restack()
    },

    destroyAll() {
      for (const card of cards.values()) destroy(card)
    },
  }
}
