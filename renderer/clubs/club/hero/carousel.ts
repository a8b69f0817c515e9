import { onMounted, ref, type ShallowRef } from 'vue'
import { horizontalWheel } from '../../../ui'
import { useTurning } from '../../turning'

/**
 * Turns the slides of a carousel: automatically, by wheel and by finger. Call it again for other slides, so that they
 * aren't turned by a swipe or by the inertia of a wheel that began before.
 */
export function useCarousel(root: Readonly<ShallowRef<HTMLElement | null>>, count: number) {
  const index = ref(0)
  const direction = ref<1 | -1>(1)
  const hovered = ref(false)
  const focused = ref(false)
  const readWheel = horizontalWheel()

  function show(target: number) {
    const next = ((target % count) + count) % count
    if (next === index.value) return
    direction.value = next > index.value ? 1 : -1
    index.value = next
  }

  const { swipe, startSwipe, endSwipe } = useTurning(
    (step) => show(index.value + step),
    () => index.value,
    () => count < 2 || hovered.value || focused.value,
  )
  // `pointerenter` doesn't fire if new slides appear under a resting pointer, so `hovered` is set here.
  onMounted(() => (hovered.value = root.value?.matches(':hover') ?? false))

  function onWheel(event: WheelEvent) {
    // An event that can't be cancelled scrolls the page in any case, so it must not also turn the slides.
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
    // At either end, a vertical wheel scrolls the page: if the slides started over, nobody could scroll past them.
    if (!sideways && (next < 0 || next >= count)) return
    if (step.handled) event.preventDefault()
    if (step.direction) show(next)
  }

  const forgetSwipe = () => void (swipe.value = null)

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
            pointerdown: startSwipe,
            pointerup: endSwipe,
            pointercancel: forgetSwipe,
            lostpointercapture: forgetSwipe,
          },
  }
}
