const ofTheTour = new WeakSet<Event>()

/** Sends an event on behalf of a tour. The coach lets these events pass, and blocks the user's own. */
export function dispatchTourEvent(target: EventTarget, event: Event) {
  ofTheTour.add(event)
  target.dispatchEvent(event)
}

export const isTourEvent = (event: Event) => ofTheTour.has(event)
