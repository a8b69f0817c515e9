import { nextTick, reactive, ref } from 'vue'
import { failureText } from '../../ui'
import { dispatchTourEvent } from '../events'
import { shownBox } from '../shown-box'
import { TourCursor, type CursorFrame } from './cursor'
import { clamp } from './path'
import { waitWhileShown } from './wait-while-shown'

export interface TourCursorState extends CursorFrame {
  visible: boolean
  pressed: boolean
  /** The caption beside the pointer. `key` is a key that is drawn in front of the caption. */
  label: string
  key: string
  /** Whether the key is drawn as held down. */
  held: boolean
  labelAbove: boolean
}

/** Finds an element. Called again for each use, because views replace their elements while a script runs. */
type TourTarget<Found extends HTMLElement = HTMLElement> = () => Found | null | undefined

/** The functions that the script of a step uses. When the user leaves the step, they throw, which ends the script. */
export interface TourScript {
  /** Waits until the element is on screen, and returns it. */
  find<Found extends HTMLElement>(target: TourTarget<Found>): Promise<Found>
  /** Moves the pointer to the element's middle, or to the share of its width that `anchor` returns. */
  move<Found extends HTMLElement>(
    target: TourTarget<Found>,
    label: string,
    anchor?: () => number,
  ): Promise<Found>
  /** Moves the pointer to the element and clicks it. */
  tap<Found extends HTMLElement>(target: TourTarget<Found>, label: string): Promise<Found>
  wait(ms: number): Promise<void>
  cursor: TourCursorState
}

export type TourPlayback = ReturnType<typeof useTourPlayback>

const tourTimings = { start: 480, arrival: 0, press: 192, result: 108 }

/** The pointer's tip stays this far inside the window. */
const EDGE = 8
const FIND_ATTEMPTS = 40
const FIND_PAUSE_MS = 80
const FRAME_MS = 16
const REST_MS = 120
const ARRIVAL_LIMIT_MS = 6000

const isShown = (element: HTMLElement | null | undefined): element is HTMLElement =>
  !!element?.isConnected && element.getClientRects().length > 0

function stillShown<Found extends HTMLElement>(target: TourTarget<Found>): Found {
  const element = target()
  if (!isShown(element)) throw new Error('页面内容已变化，可以返回上一步重看')
  return element
}

const reveal = (element: HTMLElement) =>
  element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })

function tapElement(element: HTMLElement) {
  element.focus({ preventScroll: true })
  const { left, top, width, height } = element.getBoundingClientRect()
  const place = { clientX: left + width / 2, clientY: top + height / 2 }
  dispatchTourEvent(element, new MouseEvent('click', { bubbles: true, cancelable: true, ...place }))
}

/** Plays the scripts of a tour's steps, one at a time, with a pointer that the coach draws. */
export function useTourPlayback() {
  const pointer = new TourCursor()
  const cursor = reactive<TourCursorState>({
    ...pointer.frame(),
    visible: false,
    pressed: false,
    label: '',
    key: '',
    held: false,
    labelAbove: false,
  })
  const error = ref('')
  const playing = ref(false)

  let run: AbortController | undefined
  let aim: { target: TourTarget; anchor?: () => number; element: HTMLElement } | undefined
  let placedOnce = false
  let refreshedAt: number | undefined
  let reducedMotion = false

  /** Called on every frame. Moves the pointer to its position at the time `now`. */
  function refreshCursor(now = performance.now()) {
    const seconds = (now - (refreshedAt ?? now)) / 1000
    refreshedAt = now
    if (!cursor.visible) return
    const element = aim?.target()
    if (aim && isShown(element)) {
      // The view has replaced the element. The new one may be out of sight, because the page is at its top again.
      if (element !== aim.element) reveal(element)
      aim.element = element
      const { left, top, width, height } = shownBox(element)
      const x = clamp(left + width * (aim.anchor?.() ?? 0.5), EDGE, innerWidth - EDGE)
      const y = clamp(top + height / 2, EDGE, innerHeight - EDGE)
      pointer.moveTo({ x, y }, { width: innerWidth, height: innerHeight }, reducedMotion)
    }
    Object.assign(cursor, pointer.tick(seconds, cursor.pressed))
    cursor.labelAbove = cursor.y > innerHeight - 72
  }

  /** Ends the running script. Between two steps `hide` is false, so that the pointer stays where it is. */
  function cancel(hide = true) {
    run?.abort(new DOMException('演示已取消', 'AbortError'))
    run = undefined
    playing.value = false
    pointer.stop()
    aim = undefined
    if (hide) cursor.visible = false
    Object.assign(cursor, pointer.frame(), { pressed: false, held: false, label: '', key: '' })
  }

  function appear(beside: HTMLElement) {
    if (placedOnce) {
      const { x, y } = pointer.position
      if (x > innerWidth || y > innerHeight) {
        pointer.jump({ x: Math.min(innerWidth - 12, x), y: Math.min(innerHeight - 12, y) })
      }
    } else {
      const { left, top } = beside.getBoundingClientRect()
      pointer.jump({ x: Math.max(12, left - 80), y: Math.max(12, top - 80) })
      placedOnce = true
    }
    Object.assign(cursor, pointer.frame())
    cursor.visible = true
  }

  function createScript(signal: AbortSignal): TourScript {
    const wait = (ms: number) => waitWhileShown(ms, signal)

    async function find<Found extends HTMLElement>(target: TourTarget<Found>) {
      for (let attempt = 0; attempt < FIND_ATTEMPTS; attempt += 1) {
        signal.throwIfAborted()
        const element = target()
        if (isShown(element)) return element
        await wait(FIND_PAUSE_MS)
      }
      throw new Error('暂时无法加载此步骤，可以继续下一步或返回重看')
    }

    async function arrive(target: TourTarget) {
      let rested = 0
      for (let waited = 0; rested < REST_MS; waited += FRAME_MS) {
        if (waited >= ARRIVAL_LIMIT_MS) {
          stillShown(target)
          throw new Error('此步骤暂时无法继续，可以进入下一步或返回重看')
        }
        await wait(FRAME_MS)
        rested = !cursor.moving && isShown(aim?.element) ? rested + FRAME_MS : 0
      }
    }

    async function move<Found extends HTMLElement>(
      target: TourTarget<Found>,
      label: string,
      anchor?: () => number,
    ) {
      const element = await find(target)
      signal.throwIfAborted()
      reveal(element)
      cursor.label = label
      cursor.key = ''
      if (!cursor.visible) {
        appear(element)
        await wait(40)
      }
      aim = { target, anchor, element }
      refreshCursor()
      await arrive(target)
      await wait(tourTimings.arrival)
      return stillShown(target)
    }

    async function tap<Found extends HTMLElement>(target: TourTarget<Found>, label: string) {
      await move(target, label)
      signal.throwIfAborted()
      cursor.pressed = true
      await wait(tourTimings.press)
      // The view may have replaced the element under the pointer. A click on the old element would do nothing.
      const element = stillShown(target)
      tapElement(element)
      await nextTick()
      await wait(tourTimings.result)
      cursor.pressed = false
      return element
    }

    return { find, move, tap, wait, cursor }
  }

  /** Plays a step's script. Never rejects: the coach shows `error`. An idle step has no script and no pointer. */
  async function play(script: (tour: TourScript) => Promise<unknown>, idle = false) {
    cancel(idle)
    error.value = ''
    if (idle) return
    const own = (run = new AbortController())
    playing.value = true
    reducedMotion = matchMedia('(prefers-reduced-motion: reduce)').matches
    try {
      await nextTick()
      await waitWhileShown(tourTimings.start, own.signal)
      await script(createScript(own.signal))
    } catch (failure) {
      if (own.signal.aborted) return
      error.value = failureText(failure, '此步骤暂时无法继续，可以进入下一步')
    }
    if (run === own) cursor.pressed = playing.value = false
  }

  return { cursor, error, playing, play, cancel, refreshCursor }
}
