import { nextTick, watch, type Ref } from 'vue'

const GLIDE = { duration: 340, easing: 'cubic-bezier(0.22, 1, 0.36, 1)' }

/** Animates each row from its old place to its new one when the order of the list changes. */
export function animateMovingRows(list: Readonly<Ref<HTMLElement | null>>, order: () => string): void {
  watch(order, async () => {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const rows = [...(list.value?.querySelectorAll<HTMLElement>('[data-conversation-id]') ?? [])]
    const before = rows.map((row) => row.offsetTop)
    await nextTick()
    const distances = rows.map((row, place) => (row.isConnected ? before[place]! - row.offsetTop : 0))
    for (const [place, distance] of distances.entries())
      if (Math.abs(distance) > 1)
        rows[place]!.animate({ transform: [`translateY(${distance}px)`, 'none'] }, GLIDE)
  })
}
