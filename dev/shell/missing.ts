import { EventEmitter } from 'node:events'

// Printing, comparing and awaiting a value ask for these; they say nothing about what the client needs.
const askedByTools = new Set([
  'then',
  'toJSON',
  'inspect',
  'nodeType',
  'tagName',
  'asymmetricMatch',
  '$$typeof',
  '_isMockFunction',
  'domain',
  'href',
])

function guard(name: string, known: object) {
  return new Proxy(known, {
    get(target, key, receiver) {
      if (typeof key === 'symbol' || key in target || askedByTools.has(key))
        return Reflect.get(target, key, receiver)
      throw new Error(`The stand-in shell has no ${name}.${key}: add it in dev/shell`)
    },
  })
}

/** Makes a member that the stand-in lacks fail by its name, not as "undefined is not a function". */
export function complete<T extends object>(name: string, module: T): T {
  const base: unknown = Object.getPrototypeOf(module)
  return Object.setPrototypeOf(module, guard(name, base as object)) as T
}

/** The same for what a class makes; the class itself extends an event emitter. */
export function completeClass(name: string, type: { prototype: object }) {
  let top = type.prototype
  while (Object.getPrototypeOf(top) !== EventEmitter.prototype) top = Object.getPrototypeOf(top) as object
  Object.setPrototypeOf(top, guard(name, EventEmitter.prototype))
}

const leftAlive = new Set(['id', 'constructor', 'isDestroyed', ...Object.keys(EventEmitter.prototype)])

/** What is left of a window or page after its end: it answers that it is gone, and fails whoever still uses it. */
export function markDestroyed(object: object) {
  const type = Object.getPrototypeOf(object) as object
  Object.setPrototypeOf(
    object,
    new Proxy(Object.create(type) as object, {
      get(target, key, receiver) {
        if (typeof key === 'symbol' || leftAlive.has(key) || askedByTools.has(key))
          return Reflect.get(target, key, receiver)
        throw new TypeError('Object has been destroyed')
      },
    }),
  )
}
