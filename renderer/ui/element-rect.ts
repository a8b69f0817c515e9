import { onBeforeUnmount, onMounted, shallowReadonly, shallowRef, type ShallowRef } from 'vue'

export interface ElementRect {
  width: number
  height: number
  left: number
  top: number
}

/** The element's live rectangle. Only a change of size measures it again, so `left` and `top` may be outdated. */
export function useElementRect(
  getElement: () => HTMLElement | null | undefined,
  initialWidth = 0,
): Readonly<ShallowRef<ElementRect>> {
  const rect = shallowRef<ElementRect>({ width: initialWidth, height: 0, left: 0, top: 0 })
  let observer: ResizeObserver | undefined

  onMounted(() => {
    const element = getElement()
    if (!element) return
    const measure = (content?: { width: number; height: number }) => {
      const box = element.getBoundingClientRect()
      const { width, height } = content ?? box
      rect.value = { width, height, left: box.left, top: box.top }
    }
    measure()
    observer = new ResizeObserver(([entry]) => measure(entry?.contentRect))
    observer.observe(element)
  })
  onBeforeUnmount(() => observer?.disconnect())

  return shallowReadonly(rect)
}
