import type { Event } from '@vostrala/api/records/events'
import { ref, shallowRef, watch, type ComputedRef } from 'vue'
import { horizontalWheel, useMainLayout } from '../../ui'
import { prefersStill, useTurning } from '../turning'
import { eventCoverClear } from './event-cover'

const SLIDE_PX = 32

/**
 * A narrow window has no room for the list of events. There it shows one event at a time, and the next one comes by a
 * swipe, by touch pad or automatically.
 */
export function useEventCarousel(
  events: ComputedRef<Event[]>,
  index: ComputedRef<number>,
  show: (index: number) => void,
) {
  const narrow = useMainLayout().matches('navigation-bottom')
  const touchCapable = ref(navigator.maxTouchPoints > 0)
  const carouselHovered = ref(false)
  const carouselFocused = ref(false)
  const eventDetail = shallowRef<HTMLElement | null>(null)
  let readWheel = horizontalWheel()
  let direction = 1

  function turnTo(target: number, towards = target - index.value) {
    direction = Math.sign(towards)
    show(target)
  }

  /** Shows the next or the previous event. After the last event comes the first, still in the same direction. */
  function advance(step: number) {
    const count = events.value.length
    if (count > 1) turnTo((index.value + step + count) % count, step)
  }

  const turning = useTurning(
    advance,
    () => events.value[index.value]?.id,
    () =>
      eventCoverClear.value ||
      !narrow.value ||
      carouselHovered.value ||
      carouselFocused.value ||
      events.value.length < 2,
  )
  const { swipe, endSwipe } = turning

  // A swipe or the inertia of a touch pad that began before must not turn a new list of events.
  watch(
    () => events.value.map(({ id }) => id).join(),
    () => {
      readWheel = horizontalWheel()
      swipe.value = null
    },
  )

  watch(
    // Watches a getter: with `eventDetail` itself, each reload of the events would slide the event in again.
    [() => events.value[index.value]?.id, () => eventDetail.value],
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
    if (!narrow.value) return
    turning.startSwipe(event)
    touchCapable.value ||= swipe.value !== null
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
