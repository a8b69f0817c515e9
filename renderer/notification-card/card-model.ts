import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import type { NotificationCardSnapshot, NotificationItem, Theme } from '../../bridge'
import type { NotificationCardBridge } from '../../bridge/notification-card'
import { notificationLifetime } from '../../bridge/records/preferences'

declare global {
  interface Window {
    /** Put there by the bridge script before the page starts. */
    notificationCard: NotificationCardBridge
  }
}

const REDRAW = 100

/** Without the attribute the page follows the system. */
function applyTheme(theme: Theme) {
  const { dataset } = document.documentElement
  if (theme === 'auto') delete dataset.theme
  else dataset.theme = theme
}

/** One notification: what the main process says of it, and what the user does with it. */
export function useCardModel(bridge: NotificationCardBridge) {
  const snapshot = shallowRef<NotificationCardSnapshot | null>(null)
  /** Outlives its snapshot: a card that slides away keeps its last words. */
  const item = shallowRef<NotificationItem | null>(null)
  const now = ref(Date.now())
  let isHovered = false
  let height = 0

  const isOpen = computed(() => Boolean(snapshot.value?.item))

  function take(next: NotificationCardSnapshot) {
    // The first one is asked for and may come after a newer one that was pushed.
    if (snapshot.value && snapshot.value.revision > next.revision) return
    snapshot.value = next
    item.value = next.item ?? item.value
    now.value = Date.now()
    applyTheme(next.theme)
  }

  const unsubscribe = bridge.onState(take)
  const clock = setInterval(() => (now.value = Date.now()), REDRAW)
  onScopeDispose(() => {
    unsubscribe()
    clearInterval(clock)
  })

  return {
    item,
    isOpen,

    badge: computed(() => {
      const count = item.value?.count ?? 0
      if (count <= 1) return ''
      return count > 99 ? '99+ 条' : `${count} 条新消息`
    }),

    /** The share of its time that is left, from 0 to 1. */
    timeLeft: computed(() => {
      if (!item.value) return 0
      const { expiresAt, remainingMs } = item.value
      const left = expiresAt === null ? remainingMs : expiresAt - now.value
      return Math.min(1, Math.max(0, left / notificationLifetime))
    }),

    load: async () => take(await bridge.snapshot()),

    /** The main process shows the card from now on. */
    ready(drawn: number, reducedMotion: boolean) {
      height = drawn
      bridge.ready(drawn, reducedMotion)
    },
    resize(drawn: number) {
      if (!isOpen.value || drawn === height) return
      height = drawn
      bridge.resize(drawn)
    },
    hover(isInside: boolean) {
      if (!isOpen.value || isInside === isHovered) return
      isHovered = isInside
      bridge.hover(isInside)
    },
    open() {
      if (isOpen.value) bridge.open()
    },
    dismiss() {
      if (isOpen.value) bridge.dismiss()
    },
  }
}
