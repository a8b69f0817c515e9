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
    // A notice in the chrome moves the pages down. The user could then press a button that has just come under the
    // pointer. Between the rooms of a list, the pointer is on its way to the next button.
    if (height === before || area()?.querySelector(':is(a, button, .room-grid):hover')) return
    roomAbove.value = height
    // The user may be reading in panes that are scrolled, so their content must stay where it is.
    const panes = [...(area()?.querySelectorAll(`.page, ${clubPanes}`) ?? [])].filter(isScrolled)
    const offsets = panes.map(({ scrollTop }) => scrollTop)
    // The offsets were read before this: when a page gets shorter, the browser changes them if the page was at its end.
    await nextTick()
    panes.forEach((pane, index) => (pane.scrollTop = offsets[index]! + height - before))
  }
  watch(chromeHeight, makeRoom)
  // `post`: on the previous page the pointer is still on the link that led here, so `makeRoom` would do nothing.
  watch(() => route.path, makeRoom, { flush: 'post' })

  function onScroll(event: Event) {
    const pane = event.target
    if (!(pane instanceof Element) || !pane.matches(`.page, ${clubPanes}`)) return
    const panes = [...(event.currentTarget as Element).querySelectorAll(clubPanes)]
    pageScrolled.value = panes.length > 0 ? panes.some(isScrolled) : isScrolled(pane)
  }
  return { pageScrolled, onScroll, roomAbove, makeRoom }
}
