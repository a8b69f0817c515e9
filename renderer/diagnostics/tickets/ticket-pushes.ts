import type { ServerFrame } from '@vostrala/ws-protocol'

type Listener = (frame: ServerFrame) => void

const listeners = new Set<Listener>()

/** Hears every push about support tickets; returns what ends that. */
export function onTicketPush(listener: Listener): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export const forwardTicketPush: Listener = (frame) => listeners.forEach((listener) => listener(frame))
