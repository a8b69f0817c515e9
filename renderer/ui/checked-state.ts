/** Returns the state that the user asks for, and resets the box, which only changes when its owner changes `shown`. */
export function requestedState(event: Event, shown: boolean) {
  const box = event.target as HTMLInputElement
  const requested = box.checked
  box.checked = shown
  return requested
}
