import type { EventEmitter } from 'node:events'

export type ShellEvent<Facts extends object = object> = Facts & {
  readonly defaultPrevented: boolean
  preventDefault(): void
}

export function createEvent<Facts extends object>(facts: Facts): ShellEvent<Facts> {
  let prevented = false
  return Object.defineProperties(facts, {
    defaultPrevented: { get: () => prevented, enumerable: true },
    preventDefault: { value: () => void (prevented = true) },
  }) as ShellEvent<Facts>
}

/** Emits an event that listeners can prevent. Returns whether a listener has prevented it. */
export function prevented(emitter: EventEmitter, name: string, ...args: unknown[]) {
  const event = createEvent({})
  emitter.emit(name, event, ...args)
  return event.defaultPrevented
}
