/** For what answers a press and may appear outside the window. */
export const intoSight = {
  mounted: (element: HTMLElement) => element.scrollIntoView({ block: 'nearest' }),
}
