import { computed } from 'vue'
import type { NotificationItem } from '../../bridge'
import type { NotificationCardBridge } from '../../bridge/notification-card'
import { useSnapshots } from '../core/snapshots'

/** One notification: what the main process says of it, and what the user does with it. */
export function useCardModel(bridge: NotificationCardBridge) {
  const { snapshot, load } = useSnapshots(bridge, 'notifications')
  const isOpen = computed(() => Boolean(snapshot.value?.item))
  let isHovered = false
  let height = 0

  return {
    /** Outlives its snapshot: a card that slides away keeps its last words. */
    item: computed<NotificationItem | null>((last) => snapshot.value?.item ?? last ?? null),
    isOpen,
    load,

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
