import { nextTick, ref, shallowRef, watch } from 'vue'

/** Distances from the end of the stream. */
const AT_END = 4
const NEAR_END = 80
/** Whoever has scrolled this many messages out of view is offered the way back. */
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
 * Keeps what the user reads where it is on screen, whatever comes, goes or grows around it; and keeps a reader of the
 * latest messages at the end. The browser's own scroll anchoring is off: it gives up at the very top, which is where
 * older pages come in.
 */
export function useReadingPosition(stream: { hasNewer: () => boolean; paging: () => boolean }) {
  const scroller = shallowRef<HTMLElement | null>(null)
  const showJumpToLatest = ref(false)
  let lastTop = 0
  let lastEnd = 0
  let leftRecent = false
  /** At the end, and not scrolled up since. The distance alone can't tell: it also grows with a late picture. */
  let following = true
  let anchor: { row: HTMLElement; offset: number } | undefined
  /** A selection stays long after its use: it counts until it is copied, or the reader turns to something else. */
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
    // Not the reader's doing: counted as scrolling down, every older page would bring up "回到最新".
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
    // A row that shrinks and grows within one frame pulls the offset up, which looks like the reader's scrolling. While
    // new messages wait below the view, the end has changed too, but then the reader does scroll.
    if (endOf(element) !== lastEnd && !showJumpToLatest.value && follows(element)) return toBottom()
    // Scroll events come before the resize observer's news of the same frame.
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
      showJumpToLatest.value = true
    }
    if (!following) holdAnchor(element)
    noteAnchor(element)
    // Read now: when rows go, the browser may already have cut the offset short afterwards.
    const top = element.scrollTop
    await nextTick()
    holdAnchor(element, top)
  }

  // Pictures, cards and fonts arrive after their rows, and the composer takes room as it grows.
  watch(
    scroller,
    (element, _before, onCleanup) => {
      if (!element) return
      toBottom()
      const observer = new ResizeObserver(() => (follows(element) ? toBottom() : holdAnchor(element)))
      for (const watched of [element, ...element.children]) observer.observe(watched)

      const listening = new AbortController()
      const { signal } = listening
      /** What came while the stream was held lies below the view. */
      const catchUp = () => follows(element) && toBottom()
      const noteSelection = (isNew: boolean) => {
        selecting = isNew && selectsIn(element)
        catchUp()
      }
      // A selection that is dragged out of the stream goes on changing after the pointer has left, and would hold it anew.
      const onClick = ({ target }: Event) =>
        element.contains(target as Node) ? catchUp() : noteSelection(false)
      document.addEventListener('click', onClick, { signal })
      document.addEventListener('selectionchange', () => noteSelection(true), { signal })
      let rest: ReturnType<typeof setTimeout> | undefined
      // `pointerover` also fires when rows move under a resting pointer, so it can't be used here.
      const onMove = ({ target }: Event) => {
        aimed = (target as Element).closest('.app-button')
        clearTimeout(rest)
        // The pointer may be on its way to the next button, which must not move either.
        if (showJumpToLatest.value) rest = setTimeout(catchUp, 1000)
      }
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
