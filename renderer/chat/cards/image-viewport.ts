import { nextTick, ref, shallowRef, watch, type Ref } from 'vue'
import type { Size } from './image-layout'

export const MIN_ZOOM = 0.25
export const MAX_ZOOM = 8
/** In px. A press that moves the pointer further is a drag, and the click at its end doesn't close the viewer. */
const CLICK_SLACK = 4

/** Zooms, rotates and pans the picture inside a scrolling element. */
export function useImageViewport(viewport: Readonly<Ref<HTMLElement | null>>) {
  const size = shallowRef<Size>({ width: 0, height: 0 })
  const zoom = ref(1)
  const rotation = ref(0)
  let drag: { x: number; y: number; left: number; top: number; moved: boolean; held: boolean } | undefined

  function measure() {
    if (viewport.value)
      size.value = { width: viewport.value.offsetWidth, height: viewport.value.offsetHeight }
  }

  watch(viewport, (element, _before, onCleanup) => {
    drag = undefined
    if (!element) return
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    onCleanup(() => observer.disconnect())
  })

  function reset() {
    zoom.value = 1
    rotation.value = 0
    viewport.value?.scrollTo(0, 0)
  }

  /** Changes the zoom, and scrolls so that the middle of the view stays where it is. */
  async function zoomBy(factor: number) {
    const element = viewport.value
    if (!element) return
    const across = (element.scrollLeft + element.clientWidth / 2) / element.scrollWidth
    const down = (element.scrollTop + element.clientHeight / 2) / element.scrollHeight
    zoom.value = Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom.value * factor))
    await nextTick()
    element.scrollLeft = across * element.scrollWidth - element.clientWidth / 2
    element.scrollTop = down * element.scrollHeight - element.clientHeight / 2
  }

  const pan = {
    pointerdown(event: PointerEvent) {
      if (event.button !== 0) return
      const { scrollLeft: left, scrollTop: top } = viewport.value!
      drag = { x: event.clientX, y: event.clientY, left, top, moved: false, held: true }
      // If the viewport captured the pointer, it would get the clicks on the picture, too, and close the viewer.
      ;(event.target as Element).setPointerCapture(event.pointerId)
    },
    pointermove({ clientX, clientY }: PointerEvent) {
      if (!drag?.held) return
      drag.moved ||= Math.hypot(clientX - drag.x, clientY - drag.y) > CLICK_SLACK
      viewport.value?.scrollTo(drag.left + drag.x - clientX, drag.top + drag.y - clientY)
    },
    pointerup() {
      if (drag) drag.held = false
    },
    pointercancel() {
      drag = undefined
    },
  }

  /** Called for every click. Returns true if the click is the end of a drag. */
  function endsDrag(): boolean {
    const moved = drag?.moved ?? false
    drag = undefined
    return moved
  }

  const rotate = () => (rotation.value = (rotation.value + 90) % 360)
  return { size, zoom, rotation, measure, reset, zoomBy, rotate, pan, endsDrag }
}
