/** Links and pictures would come off the page like on a web site; only what is marked as draggable may. */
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
