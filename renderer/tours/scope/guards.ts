import type { Ref } from 'vue'
import type { TourWorld } from './world'

/** Stands in for an operation that tours don't offer. */
export function refused(): never {
  throw new Error('教学场景未开放此操作')
}

export const guardedWhile =
  (active: Readonly<Ref<boolean>>): TourWorld['guarded'] =>
  (run) =>
  (...args) =>
    active.value ? run(...args) : undefined
