/** Users could drag links and pictures off the page, as on any web site. This allows only `draggable` elements. */
export function blockStrayDrags(): void {
  document.addEventListener(
    'dragstart',
    (event) => {
      const target = event.target as Node
      const element = target instanceof Element ? target : target.parentElement
      if (element?.closest('a, img') && !element.closest('[draggable="true"]')) event.preventDefault()
    },
    { capture: true },
  )
}
