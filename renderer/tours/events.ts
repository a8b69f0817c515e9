const ofTheTour = new WeakSet<Event>()

/** Clicks, types or presses a key on behalf of a tour. The coach lets these pass and holds back the user's own. */
export function dispatchTourEvent(target: EventTarget, event: Event) {
  ofTheTour.add(event)
  target.dispatchEvent(event)
}

export const isTourEvent = (event: Event) => ofTheTour.has(event)
