/** Scrolls a message into view that answers a press but may appear outside the window. */
export const intoSight = {
  mounted: (element: HTMLElement) => element.scrollIntoView({ block: 'nearest' }),
}
