import { computed } from 'vue'
import type { NotificationItem } from '../../bridge'
import type { NotificationCardBridge } from '../../bridge/notification-card'
import { useSnapshots } from '../core/snapshots'

/** The model of one card: its notification from the main process, and the actions of the user. */
export function useCardModel(bridge: NotificationCardBridge) {
  const { snapshot, load } = useSnapshots(bridge, 'notifications')
  const isOpen = computed(() => Boolean(snapshot.value?.item))
  let isHovered = false
  let height = 0

  return {
    /** The notification. While the card slides away, this is still the last one. */
    item: computed<NotificationItem | null>((last) => snapshot.value?.item ?? last ?? null),
    isOpen,
    load,

    /** Reports that the card is drawn. The main process then shows its window. */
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
