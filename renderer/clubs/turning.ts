import { computed, shallowRef, watch } from 'vue'
import { windowVisible } from '../ui'

const TURN_MS = 8000
const SWIPE_PX = 50
/** A swipe must go at least this many times farther sideways than up or down. */
const SWIPE_SLOPE = 1.5

export interface Point {
  x: number
  y: number
}

export const pointOf = ({ clientX, clientY }: MouseEvent): Point => ({ x: clientX, y: clientY })

export function isSwipe(from: Point, to: Point): boolean {
  const [x, y] = [Math.abs(to.x - from.x), Math.abs(to.y - from.y)]
  return x > SWIPE_PX && x > y * SWIPE_SLOPE
}

export const prefersStill = () => matchMedia('(prefers-reduced-motion: reduce)').matches

/** Turns slides by swipe, and automatically a while after `shown` has changed. Pauses while `rests` is true. */
export function useTurning(turn: (step: 1 | -1) => void, shown: () => unknown, rests: () => boolean) {
  const swipe = shallowRef<(Point & { id: number }) | null>(null)

  const resting = computed(() => swipe.value !== null || !windowVisible.value || rests())
  watch(
    [resting, shown],
    ([still], _before, onCleanup) => {
      if (still) return
      const timer = setInterval(() => document.hidden || prefersStill() || turn(1), TURN_MS)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )

  function startSwipe(event: PointerEvent) {
    if (event.pointerType !== 'touch') return
    const onControl = (event.target as Element).closest('button, a, input, select, textarea')
    // A second finger ends the swipe.
    if (swipe.value || !event.isPrimary || onControl) return void (swipe.value = null)
    swipe.value = { id: event.pointerId, ...pointOf(event) }
    ;(event.currentTarget as Element).setPointerCapture(event.pointerId)
  }

  function endSwipe(event: PointerEvent) {
    const start = swipe.value
    if (start?.id !== event.pointerId) return
    swipe.value = null
    if (isSwipe(start, pointOf(event))) turn(event.clientX < start.x ? 1 : -1)
  }

  return { swipe, startSwipe, endSwipe }
}
