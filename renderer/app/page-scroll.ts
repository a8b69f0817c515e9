import { nextTick, ref, watch } from 'vue'
import { useRoute } from 'vue-router'

/** On the clubs page the content and the rail scroll, not the page. */
const clubPanes = '.club-content, .club-rail'
const isScrolled = (element: Element) => element.scrollTop > 2

/** Tells whether content lies under the chrome, and how much space the pages leave for it. Heights are in pixels. */
export function usePageScrolled(area: () => Element | null, chromeHeight: () => number) {
  const route = useRoute()
  const pageScrolled = ref(false)
  watch(
    () => route.path,
    () => (pageScrolled.value = false),
  )

  /** The height that the pages leave free for the chrome. */
  const roomAbove = ref(0)
  async function makeRoom() {
    const [height, before] = [chromeHeight(), roomAbove.value]
    // Moving the page could put another button under the pointer just before the user presses. The page therefore isn't
    // moved while the pointer is on a button or anywhere in the list of rooms.
    if (height === before || area()?.querySelector(':is(a, button, .room-grid):hover')) return
    roomAbove.value = height
    // The user may be reading in panes that are scrolled, so their content must stay where it is.
    const panes = [...(area()?.querySelectorAll(`.page, ${clubPanes}`) ?? [])].filter(isScrolled)
    const offsets = panes.map(({ scrollTop }) => scrollTop)
    // The offsets must be read before this: if the page gets shorter, the browser may change them.
    await nextTick()
    panes.forEach((pane, index) => (pane.scrollTop = offsets[index]! + height - before))
  }
  watch(chromeHeight, makeRoom)
  // `post` waits until the previous page is gone. Its link is still under the pointer, so `makeRoom` would do nothing.
  watch(() => route.path, makeRoom, { flush: 'post' })

  function onScroll(event: Event) {
    const pane = event.target
    if (!(pane instanceof Element) || !pane.matches(`.page, ${clubPanes}`)) return
    const panes = [...(event.currentTarget as Element).querySelectorAll(clubPanes)]
    pageScrolled.value = panes.length > 0 ? panes.some(isScrolled) : isScrolled(pane)
  }
  return { pageScrolled, onScroll, roomAbove, makeRoom }
}
