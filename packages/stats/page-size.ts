interface Size {
  width: number
  height: number
}

const root = () => document.scrollingElement

const scrollOffset = () => ({
  left: root()?.scrollLeft ?? window.scrollX,
  top: root()?.scrollTop ?? window.scrollY,
})

/** Returns the size of the whole page. With `withContent`, elements that stick out of their boxes count, too. */
export function pageSize(withContent = false): Size {
  const boxes = [root(), document.documentElement, document.body, document.body?.firstElementChild]
  const sizes = boxes.flatMap((box) => (box ? [boxSize(box)] : []))
  if (withContent) sizes.push(contentBounds())
  return {
    width: Math.max(...sizes.map((size) => size.width)),
    height: Math.max(...sizes.map((size) => size.height)),
  }
}

function boxSize(box: Element): Size {
  const { width, height } = box.getBoundingClientRect()
  const { offsetWidth = 0, offsetHeight = 0 } = box as Partial<HTMLElement>
  return {
    width: Math.max(box.scrollWidth, offsetWidth, box.clientWidth, Math.round(width)),
    height: Math.max(box.scrollHeight, offsetHeight, box.clientHeight, Math.round(height)),
  }
}

function contentBounds(): Size {
  const bounds = { width: 0, height: 0 }
  for (const element of document.body?.querySelectorAll('*') ?? []) {
    const edges = edgesOnPage(element)
    if (!edges) continue
    bounds.width = Math.max(bounds.width, edges.right)
    bounds.height = Math.max(bounds.height, edges.bottom)
  }
  return bounds
}

/** Returns the element's right and lower edge on the page, or null if the element takes up no space. */
export function edgesOnPage(element: Element) {
  const box = element.getBoundingClientRect()
  if (box.width <= 0 || box.height <= 0) return null
  const { left, top } = scrollOffset()
  return { right: Math.round(box.right + left), bottom: Math.round(box.bottom + top) }
}

/** Returns how far down the page the window's lower edge is, in percent. */
export function scrollPercent(): number {
  const seen = scrollOffset().top + window.innerHeight
  return Math.min(100, Math.max(0, Math.round((seen / Math.max(1, pageSize().height)) * 100)))
}
