import { onAccountReset } from '../core/data'

// Which of the page's calls for the room's network still count. A generation is a signal, aborted by the next one.

let target = new AbortController()
let renewal = new AbortController()
let renewalTimer: ReturnType<typeof setTimeout> | undefined

export const renewalGeneration = (): AbortSignal => renewal.signal

/** Also a renewal in flight drops its result. */
export function cancelLeaseRenewal(): void {
  clearTimeout(renewalTimer)
  renewal.abort()
  renewal = new AbortController()
}

/** Sets the one renewal timer, within the current generation. */
export function armRenewalTimer(renew: () => void, delayMs: number): void {
  clearTimeout(renewalTimer)
  renewalTimer = setTimeout(renew, delayMs)
}

/** Every `enter` and `leave` starts with this: it ends the replies, waits and renewals of the one before. */
export function nextTargetGeneration(): AbortSignal {
  cancelLeaseRenewal()
  target.abort()
  target = new AbortController()
  return target.signal
}

onAccountReset(nextTargetGeneration)
