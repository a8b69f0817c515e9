import { watch, type Ref } from 'vue'
import { addBreadcrumb } from '../../core/errors'

/** Keeps `minimum` at the width that the header's children need side by side. It depends on the font. */
export function measureHeader(header: () => HTMLElement | null, minimum: Ref<number>): void {
  function measure(element: HTMLElement) {
    const childWidths = [...element.children]
      .filter((child) => getComputedStyle(child).display !== 'none')
      .map((child) => child.getBoundingClientRect().width)
    const { width } = element.getBoundingClientRect()
    if (childWidths.length === 0 || width === 0) return

    const style = getComputedStyle(element)
    const pixels = (length: string) => Number.parseFloat(length) || 0
    const edges = [style.paddingLeft, style.paddingRight, style.borderLeftWidth, style.borderRightWidth]
    const parts = [...childWidths, ...edges.map(pixels), pixels(style.columnGap) * (childWidths.length - 1)]
    const needed = Math.ceil(parts.reduce((sum, part) => sum + part))
    if (needed === minimum.value) return

    const facts = { component: 'social-drawer-head', width, childWidths, previousMinimum: minimum.value }
    addBreadcrumb('layout.resize', JSON.stringify({ ...facts, minimum: needed }))
    minimum.value = needed
  }

  watch(
    header,
    (element, _before, onCleanup) => {
      if (!element) return
      let frame = 0
      // Measured a frame later: if the width changed in this callback, the browser would report an endless loop.
      const observer = new ResizeObserver(() => {
        cancelAnimationFrame(frame)
        frame = requestAnimationFrame(() => measure(element))
      })
      for (const observed of [element, ...element.children]) observer.observe(observed)
      onCleanup(() => {
        observer.disconnect()
        cancelAnimationFrame(frame)
      })
    },
    { flush: 'post' },
  )
}
