import { useLatest } from '../core/data'

// Which of the page's calls for the room's network still count. They belong to the room, whatever views come and go.

const targets = useLatest()

/** Each run keeps the lease of the network valid until the next one begins. */
export const renewals = useLatest()

/** Every `enter` and `leave` starts with this: it ends the replies, waits and renewals of the one before. */
export function nextTarget(): AbortSignal {
  renewals.end()
  return targets.begin()
}
