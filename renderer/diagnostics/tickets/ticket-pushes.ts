import type { Push } from '@vostrala/ws-protocol'

type TicketPush = Push<`push.ticket.${'message' | 'status' | 'edit' | 'updated'}`>
type Listener = (push: TicketPush) => void

const listeners = new Set<Listener>()

/** Calls the listener for every push about support tickets. Returns a function that ends this. */
export function onTicketPush(listener: Listener): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export const forwardTicketPush: Listener = (push) => listeners.forEach((listener) => listener(push))
