import { nextTick, ref, watch } from 'vue'
import { useRoute } from 'vue-router'

/** On the clubs page the content and the rail scroll, not the page. */
const clubPanes = '.club-content, .club-rail'
const isScrolled = (element: Element) => element.scrollTop > 2

/** How the page on screen lies under the window's chrome, whose height is given. */
export function usePageScrolled(area: () => Element | null, chromeHeight: () => number) {
  const route = useRoute()
  const pageScrolled = ref(false)
  watch(
    () => route.path,
    () => (pageScrolled.value = false),
  )

  /** What the pages leave free for the chrome. */
  const roomAbove = ref(0)
  async function makeRoom() {
    const [height, before] = [chromeHeight(), roomAbove.value]
    // A notice in the chrome pushes the pages down: the user would press what comes to lie under the pointer. Between
    // two rooms of a list it is on its way from one button to the next.
    if (height === before || area()?.querySelector(':is(a, button, .room-grid):hover')) return
    roomAbove.value = height
    // Who has scrolled to something is reading it.
    const panes = [...(area()?.querySelectorAll(`.page, ${clubPanes}`) ?? [])].filter(isScrolled)
    const offsets = panes.map(({ scrollTop }) => scrollTop)
    // A page that has lost its notice ends earlier, and the browser moves who was at its end.
    await nextTick()
    panes.forEach((pane, index) => (pane.scrollTop = offsets[index]! + height - before))
  }
  watch(chromeHeight, makeRoom)
  // Once the page is there: on the one before, the pointer is still on the link that led here.
  watch(() => route.path, makeRoom, { flush: 'post' })

  function onScroll(event: Event) {
    const pane = event.target
    if (!(pane instanceof Element) || !pane.matches(`.page, ${clubPanes}`)) return
    const panes = [...(event.currentTarget as Element).querySelectorAll(clubPanes)]
    pageScrolled.value = panes.length > 0 ? panes.some(isScrolled) : isScrolled(pane)
  }
  return { pageScrolled, onScroll, roomAbove, makeRoom }
}
