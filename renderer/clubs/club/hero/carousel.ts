import { onMounted, ref, type ShallowRef } from 'vue'
import { horizontalWheel } from '../../../ui'
import { useTurning } from '../../turning'

/**
 * The carousel's hand: by itself, by wheel, by finger. It lives as long as its slides: whoever shows others starts
 * anew, so that neither a drag nor the inertia of a wheel reaches them.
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
