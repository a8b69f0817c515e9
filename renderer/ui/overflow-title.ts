import type { ObjectDirective } from 'vue'

const titles = new Map<HTMLElement, string | undefined>()
let observer: ResizeObserver | undefined

/** Its height tells only where the number of lines is limited: a tight line is a little higher than its box. */
const isCutOff = (element: HTMLElement) =>
  element.scrollWidth > element.clientWidth ||
  (element.scrollHeight > element.clientHeight && getComputedStyle(element).webkitLineClamp !== 'none')

function check(element: HTMLElement) {
  // Hidden elements have no width to compare with.
  if (element.clientWidth === 0) return
  const title = titles.get(element) ?? element.textContent.trim()
  if (title && isCutOff(element)) element.title = title
  else element.removeAttribute('title')
}

function sharedObserver() {
  if (observer) return observer
  observer = new ResizeObserver((entries) => {
    for (const { target } of entries) check(target as HTMLElement)
  })
  // A font that comes late widens the text and not its box, which is all that the observer sees.
  document.fonts?.addEventListener('loadingdone', () => titles.forEach((_title, element) => check(element)))
  return observer
}

/** `v-overflow-title`: a hover title while the text is cut off; the value replaces the element's own text. */
export const overflowTitle: ObjectDirective<HTMLElement, string | undefined> = {
  mounted(element, { value }) {
    titles.set(element, value)
    // It checks the element in the next frame. Here each of a page's names would be laid out by itself.
    sharedObserver().observe(element)
  },
  updated(element, { value }) {
    titles.set(element, value)
    check(element)
  },
  unmounted(element) {
    sharedObserver().unobserve(element)
    titles.delete(element)
  },
}

declare module 'vue' {
  interface GlobalDirectives {
    vOverflowTitle: typeof overflowTitle
  }
}
