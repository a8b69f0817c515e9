import { nextTick, ref, shallowRef, watch } from 'vue'
import { onRealMove } from '../model/real-moves'

/** Distances from the end of the stream, in px. */
const AT_END = 4
const NEAR_END = 80
/** "回到最新" is offered once this many of the latest messages have been scrolled out of view. */
const RECENT_ROWS = 5

const endOf = (stream: HTMLElement) => stream.scrollHeight - stream.clientHeight

export const distanceToEnd = (stream: HTMLElement): number => endOf(stream) - Math.max(0, stream.scrollTop)

const rowsOf = (stream: HTMLElement) => stream.querySelectorAll<HTMLElement>('[data-key]')

/** The first row that reaches the middle of the view, else the last. */
function middleRow(stream: HTMLElement): HTMLElement | undefined {
  const rows = rowsOf(stream)
  const middle = stream.scrollTop + stream.clientHeight / 2
  let [low, high] = [0, rows.length - 1]
  while (low < high) {
    const half = (low + high) >> 1
    if (rows[half]!.offsetTop + rows[half]!.offsetHeight >= middle) high = half
    else low = half + 1
  }
  return rows[low]
}

function selectsIn(stream: HTMLElement): boolean {
  const selection = getSelection()
  return !!selection && !selection.isCollapsed && stream.contains(selection.anchorNode)
}

/**
 * Keeps the messages that the user is reading in place while others are added, removed or resized around them. A reader
 * at the end of the stream stays at the end. The browser's own scroll anchoring is switched off, because it fails at
 * the very top, where older pages are inserted.
 */
export function useReadingPosition(stream: { hasNewer: () => boolean; paging: () => boolean }) {
  const scroller = shallowRef<HTMLElement | null>(null)
  const showJumpToLatest = ref(false)
  let lastTop = 0
  let lastEnd = 0
  let leftRecent = false
  /** True from reaching the end until scrolling up. The distance can't tell this: a late picture increases it too. */
  let following = true
  let anchor: { row: HTMLElement; offset: number } | undefined
  /** True from selecting text until copying it or acting elsewhere. The selection itself often stays for longer. */
  let selecting = false
  /**
   * The button that the reader has moved the pointer to. The stream holds still while the pointer is there: a new
   * invitation would move its button under the pointer, and the click would lead into another room.
   */
  let aimed: Element | null = null

  const isHeld = (element: HTMLElement) => element.matches(':active') || selecting || aimed?.matches(':hover')
  const follows = (element: HTMLElement) => following && !stream.hasNewer() && !isHeld(element)

  function noteAnchor(element: HTMLElement) {
    const row = middleRow(element)
    anchor = row && { row, offset: row.offsetTop }
  }

  /** Puts the anchor row back to where it stood when the stream was scrolled to `top`. */
  function holdAnchor(element: HTMLElement, top = element.scrollTop) {
    if (!anchor?.row.isConnected || element.clientHeight === 0) return
    const shift = anchor.row.offsetTop - anchor.offset
    if (shift === 0) return
    anchor.offset += shift
    element.scrollTop = top + shift
    // The reader hasn't caused this movement. If it counted as scrolling, "回到最新" would appear with every older page.
    lastTop += element.scrollTop - top
  }

  function resetTracking() {
    showJumpToLatest.value = leftRecent = selecting = false
    lastTop = Math.max(0, scroller.value?.scrollTop ?? 0)
    lastEnd = scroller.value ? endOf(scroller.value) : 0
  }

  function toBottom() {
    if (scroller.value) scroller.value.scrollTop = scroller.value.scrollHeight
    following = true
    anchor = undefined
    resetTracking()
  }

  const scrollToBottom = () => nextTick(toBottom)

  function trackScroll(element: HTMLElement) {
    // If a row shrinks and grows within one frame, the browser reduces `scrollTop`, and the stream must return to its
    // end. The changed end tells this from scrolling, unless "回到最新" is offered: new messages change it, too.
    if (endOf(element) !== lastEnd && !showJumpToLatest.value && follows(element)) return toBottom()
    // If rows have just changed their height, the `ResizeObserver` below would correct the position too late.
    if (!following) holdAnchor(element)
    noteAnchor(element)
    const top = Math.max(0, element.scrollTop)
    const delta = top - lastTop
    lastTop = top
    if (!stream.hasNewer() && distanceToEnd(element) <= AT_END) {
      following = true
      resetTracking()
    } else if (delta < 0) {
      following = showJumpToLatest.value = false
      const recent = [...rowsOf(element)].at(-RECENT_ROWS)
      leftRecent ||=
        stream.hasNewer() || (recent !== undefined && recent.offsetTop >= top + element.clientHeight)
    } else if (delta > 0 && leftRecent) showJumpToLatest.value = true
  }

  /** Called before the stream draws something new. */
  async function keepPosition() {
    const element = scroller.value
    if (!element) return
    const atEnd = following || distanceToEnd(element) <= NEAR_END
    if (atEnd && !stream.paging() && !stream.hasNewer()) {
      if (!isHeld(element)) return scrollToBottom()
      // A reader who is only near the end gets the new message, too, as soon as the stream is released.
      showJumpToLatest.value = following = true
    }
    if (!following) holdAnchor(element)
    noteAnchor(element)
    // Read before the update: if rows are removed, the browser may reduce `scrollTop` by itself.
    const top = element.scrollTop
    await nextTick()
    holdAnchor(element, top)
  }

  // Keeps the position when pictures, cards or fonts load after their rows, or when the composer grows.
  watch(
    scroller,
    (element, _before, onCleanup) => {
      if (!element) return
      toBottom()
      const observer = new ResizeObserver(() => (follows(element) ? toBottom() : holdAnchor(element)))
      for (const watched of [element, ...element.children]) observer.observe(watched)

      const listening = new AbortController()
      const { signal } = listening
      /** Scrolls to the messages that have arrived while the stream was held in place. */
      const catchUp = () => follows(element) && toBottom()
      function release() {
        aimed = null
        catchUp()
      }
      const noteSelection = (isNew: boolean) => {
        selecting = isNew && selectsIn(element)
        catchUp()
      }
      // A selection that is dragged out of the stream keeps changing after `pointerleave`, and would hold the stream
      // again. The click at the end of the drag releases it.
      const onClick = ({ target }: Event) =>
        element.contains(target as Node) ? release() : noteSelection(false)
      document.addEventListener('click', onClick, { signal })
      document.addEventListener('selectionchange', () => noteSelection(true), { signal })
      let rest: ReturnType<typeof setTimeout> | undefined
      // `pointerover` also fires when rows move under a resting pointer, so it can't be used here.
      const onMove = onRealMove(({ target }) => {
        aimed = (target as Element).closest('.app-button, .action, .delivery')
        clearTimeout(rest)
        // New messages wait for a second: the pointer may be on its way to another button, which must not move either.
        // On a button they wait for longer, but not forever: the user may have left the mouse there.
        rest = setTimeout(release, aimed ? 5000 : 1000)
      })
      element.addEventListener('pointermove', onMove, { signal })
      element.addEventListener('pointerleave', () => noteSelection(false), { signal })
      for (const end of ['copy', 'contextmenu', 'blur'])
        window.addEventListener(end, () => noteSelection(false), { signal })
      onCleanup(() => {
        clearTimeout(rest)
        observer.disconnect()
        listening.abort()
      })
    },
    { flush: 'post' },
  )

  return { scroller, showJumpToLatest, trackScroll, resetTracking, keepPosition, scrollToBottom }
}
