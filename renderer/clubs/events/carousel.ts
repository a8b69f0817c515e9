import type { Event } from '@vostrala/api/records/events'
import { computed, ref, shallowRef, watch, type ComputedRef } from 'vue'
import { horizontalWheel, useMainLayout, windowVisible } from '../../ui'
import { eventCoverClear } from './event-cover'

const TURN_MS = 8000
const SWIPE_PX = 50
/** A swipe goes sideways at least this much more than up or down. */
const SWIPE_SLOPE = 1.5
const SLIDE_PX = 32

export interface Point {
  x: number
  y: number
}

export const pointOf = ({ clientX, clientY }: MouseEvent): Point => ({ x: clientX, y: clientY })

export function isSwipe(from: Point, to: Point): boolean {
  const [x, y] = [Math.abs(to.x - from.x), Math.abs(to.y - from.y)]
  return x > SWIPE_PX && x > y * SWIPE_SLOPE
}

const prefersStill = () => matchMedia('(prefers-reduced-motion: reduce)').matches

/**
 * A narrow window has no room for the list of events. There they are turned over like pages: by finger, by touch pad,
 * by themselves.
 */
export function useEventCarousel(
  events: ComputedRef<Event[]>,
  index: ComputedRef<number>,
  show: (index: number) => void,
) {
  const narrow = useMainLayout().matches('navigation-bottom')
  const touchCapable = ref(navigator.maxTouchPoints > 0)
  const swipe = shallowRef<(Point & { id: number }) | null>(null)
  const carouselHovered = ref(false)
  const carouselFocused = ref(false)
  const eventDetail = shallowRef<HTMLElement | null>(null)
  let readWheel = horizontalWheel()
  let direction = 1

  function turnTo(target: number, towards = target - index.value) {
    direction = Math.sign(towards)
    show(target)
  }

  /** Past the last one it goes on from the first, still in the same direction. */
  function advance(step: number) {
    const count = events.value.length
    if (count > 1) turnTo((index.value + step + count) % count, step)
  }

  // Neither a finger on its way nor the inertia of a touch pad may turn events that have just arrived.
  watch(
    () => events.value.map(({ id }) => id).join(),
    () => {
      readWheel = horizontalWheel()
      swipe.value = null
    },
  )

  const resting = computed(
    () =>
      eventCoverClear.value ||
      !windowVisible.value ||
      !narrow.value ||
      carouselHovered.value ||
      carouselFocused.value ||
      swipe.value !== null ||
      events.value.length < 2,
  )
  watch(
    [resting, index, () => events.value.length],
    ([rests], _before, onCleanup) => {
      if (rests) return
      const timer = setInterval(() => !document.hidden && !prefersStill() && advance(1), TURN_MS)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )

  watch(
    [() => events.value[index.value]?.id, eventDetail],
    ([id, element], _before, onCleanup) => {
      if (!id || !element || prefersStill()) return
      const slide = element.animate(
        [
          { opacity: 0, transform: `translateX(${SLIDE_PX * direction}px)` },
          { opacity: 1, transform: 'none' },
        ],
        { duration: 320, easing: 'cubic-bezier(0.22, 1, 0.36, 1)' },
      )
      onCleanup(() => slide.cancel())
    },
    { flush: 'post' },
  )

  function startSwipe(event: PointerEvent) {
    const onControl = (event.target as Element).closest('button, a, input, textarea, select')
    if (event.pointerType !== 'touch' || !event.isPrimary || !narrow.value || onControl) return
    touchCapable.value = true
    swipe.value = { id: event.pointerId, ...pointOf(event) }
    ;(event.currentTarget as Element).setPointerCapture(event.pointerId)
  }

  function endSwipe(event: PointerEvent) {
    const start = swipe.value
    if (start?.id !== event.pointerId) return
    swipe.value = null
    if (isSwipe(start, pointOf(event))) advance(event.clientX < start.x ? 1 : -1)
  }

  function swipeWithTrackpad(event: WheelEvent) {
    if (!narrow.value || events.value.length < 2) return
    const { handled, direction: step } = readWheel(event, performance.now(), window.innerWidth)
    if (handled) event.preventDefault()
    if (step) advance(step)
  }

  function leaveCarousel({ relatedTarget }: FocusEvent) {
    carouselFocused.value = !!eventDetail.value?.contains(relatedTarget as Node | null)
  }

  return {
    touchCapable,
    swipe,
    carouselHovered,
    carouselFocused,
    eventDetail,
    turnTo,
    startSwipe,
    endSwipe,
    swipeWithTrackpad,
    leaveCarousel,
  }
}
