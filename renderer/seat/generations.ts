import { useLatest } from '../core/data'

// Tells which of the page's calls for the room's network are still current. The calls outlive the views that make them.

const targets = useLatest()

/** Each run keeps the lease of the network valid until the next run begins. */
export const renewals = useLatest()

/** Called first by every `enter` and `leave`. Ends the previous call's waits and renewals and ignores its replies. */
export function nextTarget(): AbortSignal {
  renewals.end()
  return targets.begin()
}
