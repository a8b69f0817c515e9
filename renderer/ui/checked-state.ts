/** A box shows what its owner says: the browser's own toggle is taken back, and the wish is handed on. */
export function requestedState(event: Event, shown: boolean) {
  const box = event.target as HTMLInputElement
  const requested = box.checked
  box.checked = shown
  return requested
}
