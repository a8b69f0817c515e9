import { EventEmitter } from 'node:events'

// Tools read these members when they print, compare or await a value. It is no error that the stand-in lacks them.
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

/** Makes the use of a missing member throw an error with its name, instead of "undefined is not a function". */
export function complete<T extends object>(name: string, module: T): T {
  const base: unknown = Object.getPrototypeOf(module)
  return Object.setPrototypeOf(module, guard(name, base as object)) as T
}

/** Does the same as `complete` for all objects of a class. The class must extend `EventEmitter`. */
export function completeClass(name: string, type: { prototype: object }) {
  let top = type.prototype
  while (Object.getPrototypeOf(top) !== EventEmitter.prototype) top = Object.getPrototypeOf(top) as object
  Object.setPrototypeOf(top, guard(name, EventEmitter.prototype))
}

const leftAlive = new Set(['id', 'constructor', 'isDestroyed', ...Object.keys(EventEmitter.prototype)])

/** Called when a window or page is destroyed. `isDestroyed` still works then, but most other members throw an error. */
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
