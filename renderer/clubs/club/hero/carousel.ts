import { computed, onMounted, ref, shallowRef, watch, type ShallowRef } from 'vue'
import { horizontalWheel, windowVisible } from '../../../ui'
import { isSwipe, pointOf, type Point } from '../../events/carousel'

const TURN_MS = 8000

/**
 * The carousel's hand: by itself, by wheel, by finger. It lives as long as its slides: whoever shows others starts
 * anew, so that neither a drag nor the inertia of a wheel reaches them.
 */
export function useCarousel(root: Readonly<ShallowRef<HTMLElement | null>>, count: number) {
  const index = ref(0)
  const direction = ref<1 | -1>(1)
  const hovered = ref(false)
  const focused = ref(false)
  const drag = shallowRef<(Point & { id: number }) | null>(null)
  const readWheel = horizontalWheel()

  function show(target: number) {
    const next = ((target % count) + count) % count
    if (next === index.value) return
    direction.value = next > index.value ? 1 : -1
    index.value = next
  }

  const resting = computed(
    () => hovered.value || focused.value || drag.value !== null || !windowVisible.value,
  )
  const still = count < 2 || window.matchMedia('(prefers-reduced-motion: reduce)').matches
  watch(
    [resting, index],
    ([rests], _before, onCleanup) => {
      if (still || rests) return
      const timer = setTimeout(() => show(index.value + 1), TURN_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  // The pointer that rests on slides which have just been replaced doesn't enter again.
  onMounted(() => (hovered.value = root.value?.matches(':hover') ?? false))

  function onWheel(event: WheelEvent) {
    // The page is already scrolling, and goes on when the slides come under the pointer.
    if (!event.cancelable) return
    const sideways = Math.abs(event.deltaX) > Math.abs(event.deltaY)
    const { ctrlKey, deltaMode } = event
    const { width = 0, height = 0 } = root.value?.getBoundingClientRect() ?? {}
    const step = readWheel(
      { deltaX: sideways ? event.deltaX : event.deltaY, deltaY: 0, deltaMode, ctrlKey },
      event.timeStamp,
      sideways ? width : height,
    )
    const next = index.value + step.direction
    // Past the last slide a vertical wheel moves the page: turned round and round, the slides would hold it for ever.
    if (!sideways && (next < 0 || next >= count)) return
    if (step.handled) event.preventDefault()
    if (step.direction) show(next)
  }

  function onPointerdown(event: PointerEvent) {
    if (event.pointerType !== 'touch') return
    const onControl = (event.target as Element).closest('button, a, input, select, textarea')
    // A second finger is no swipe any more.
    if (drag.value || !event.isPrimary || onControl) return void (drag.value = null)
    drag.value = { id: event.pointerId, ...pointOf(event) }
    root.value?.setPointerCapture(event.pointerId)
  }

  function onPointerup(event: PointerEvent) {
    const start = drag.value
    if (start?.id !== event.pointerId) return
    drag.value = null
    if (isSwipe(start, pointOf(event))) show(index.value + (event.clientX < start.x ? 1 : -1))
  }
  const endDrag = () => void (drag.value = null)

  return {
    index,
    direction,
    show,
    listeners:
      count < 2
        ? {}
        : {
            pointerenter: () => (hovered.value = true),
            pointerleave: () => (hovered.value = false),
            focusin: () => (focused.value = true),
            focusout: ({ relatedTarget }: FocusEvent) =>
              (focused.value = root.value?.contains(relatedTarget as Node | null) ?? false),
            wheel: onWheel,
            pointerdown: onPointerdown,
            pointerup: onPointerup,
            pointercancel: endDrag,
            lostpointercapture: endDrag,
          },
  }
}
