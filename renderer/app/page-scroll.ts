import { nextTick, ref, watch } from 'vue'
import { useRoute } from 'vue-router'

/** On the clubs page the content and the rail scroll, not the page. */
const clubPanes = '.club-content, .club-rail'
const isScrolled = (element: Element) => element.scrollTop > 2

/** Whether the page on screen has moved under the window's chrome, whose height is given. */
export function usePageScrolled(area: () => Element | null, chromeHeight: () => number) {
  const route = useRoute()
  const pageScrolled = ref(false)
  watch(
    () => route.path,
    () => (pageScrolled.value = false),
  )

  // A notice in the chrome pushes the pages down. Who has scrolled to something is reading it, or about to press it.
  watch(chromeHeight, async (height, before) => {
    const panes = [...(area()?.querySelectorAll(`.page, ${clubPanes}`) ?? [])].filter(isScrolled)
    const offsets = panes.map(({ scrollTop }) => scrollTop)
    // A page that has lost its notice ends earlier, and the browser moves who was at its end.
    await nextTick()
    panes.forEach((pane, index) => (pane.scrollTop = offsets[index]! + height - before))
  })

  function onScroll(event: Event) {
    const pane = event.target
    if (!(pane instanceof Element) || !pane.matches(`.page, ${clubPanes}`)) return
    const panes = [...(event.currentTarget as Element).querySelectorAll(clubPanes)]
    pageScrolled.value = panes.length > 0 ? panes.some(isScrolled) : isScrolled(pane)
  }
  return { pageScrolled, onScroll }
}
