// Values are sent between the main process and pages as text. All values that the structured clone supports arrive
// unchanged, such as dates, maps, bytes, cycles and undefined. Others, such as functions, are refused.

type Tagged = { $: string; v?: unknown }

const refused = () => new Error('An object could not be cloned.')
const typedArrays = {
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
  DataView,
} as const
type TypedArray = keyof typeof typedArrays

function toBase64(bytes: Uint8Array) {
  let binary = ''
  for (let at = 0; at < bytes.length; at += 0x8000)
    binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(binary)
}

const fromBase64 = (text: string) => Uint8Array.from(atob(text), (char) => char.charCodeAt(0))

export function encode(value: unknown): string {
  const seen = new Map<object, number>()

  function pack(item: unknown): unknown {
    switch (typeof item) {
      case 'undefined':
        return { $: 'undefined' }
      case 'number':
        return Number.isFinite(item) && !Object.is(item, -0)
          ? item
          : { $: 'number', v: Object.is(item, -0) ? '-0' : String(item) }
      case 'bigint':
        return { $: 'bigint', v: String(item) }
      case 'function':
      case 'symbol':
        throw refused()
      case 'object':
        return item === null ? null : packObject(item)
      default:
        return item
    }
  }

  function packObject(item: object): unknown {
    const before = seen.get(item)
    if (before !== undefined) return { $: 'again', v: before }
    seen.set(item, seen.size)
    if (Array.isArray(item)) return item.map(pack)
    if (item instanceof Date) return { $: 'date', v: item.getTime() }
    if (item instanceof RegExp) return { $: 'regexp', v: [item.source, item.flags] }
    if (item instanceof Map) return { $: 'map', v: [...item].map(([key, entry]) => [pack(key), pack(entry)]) }
    if (item instanceof Set) return { $: 'set', v: [...item].map(pack) }
    if (item instanceof ArrayBuffer) return { $: 'buffer', v: toBase64(new Uint8Array(item)) }
    if (ArrayBuffer.isView(item)) {
      // A `Buffer` arrives as a plain `Uint8Array`.
      const type = Object.keys(typedArrays).find((name) => item instanceof typedArrays[name as TypedArray])
      return { $: type, v: toBase64(new Uint8Array(item.buffer, item.byteOffset, item.byteLength)) }
    }
    if (item instanceof Error) return { $: 'error', v: [item.name, item.message, item.stack] }
    if (item instanceof Promise || item instanceof WeakMap || item instanceof WeakSet || item instanceof Blob)
      throw refused()
    const entries = Object.entries(item).map(([key, entry]) => [key, pack(entry)] as const)
    // An object with a member "$" would be mistaken for one of the tagged values above.
    return '$' in item ? { $: 'record', v: entries } : Object.fromEntries(entries)
  }

  return JSON.stringify(pack(value))
}

export function decode(text: string): unknown {
  const made: object[] = []
  const keep = <T extends object>(item: T) => {
    made.push(item)
    return item
  }

  function unpack(item: unknown): unknown {
    if (typeof item !== 'object' || item === null) return item
    if (Array.isArray(item)) {
      const list: unknown[] = keep([])
      for (const entry of item) list.push(unpack(entry))
      return list
    }
    if ('$' in item) return unpackTagged(item as Tagged)
    const record = keep<Record<string, unknown>>({})
    for (const [key, entry] of Object.entries(item)) define(record, key, unpack(entry))
    return record
  }

  function unpackTagged({ $: tag, v }: Tagged): unknown {
    switch (tag) {
      case 'undefined':
        return undefined
      case 'number':
        return Number(v)
      case 'bigint':
        return BigInt(v as string)
      case 'again':
        return made[v as number]
      case 'date':
        return keep(new Date(v as number))
      case 'regexp':
        return keep(new RegExp(...(v as [string, string])))
      case 'map': {
        const map = keep(new Map())
        for (const [key, entry] of v as [unknown, unknown][]) map.set(unpack(key), unpack(entry))
        return map
      }
      case 'set': {
        const set = keep(new Set())
        for (const entry of v as unknown[]) set.add(unpack(entry))
        return set
      }
      case 'record': {
        const record = keep<Record<string, unknown>>({})
        for (const [key, entry] of v as [string, unknown][]) define(record, key, unpack(entry))
        return record
      }
      case 'error': {
        const [name, message, stack] = v as [string, string, string]
        return keep(Object.assign(new Error(message), { name, stack }))
      }
      case 'buffer':
        return keep(fromBase64(v as string).buffer)
      default: {
        const bytes = fromBase64(v as string)
        const View = typedArrays[tag as TypedArray] as new (buffer: ArrayBuffer) => object
        return keep(new View(bytes.buffer))
      }
    }
  }

  return unpack(JSON.parse(text))
}

/** Sets a member. A plain assignment to "__proto__" would change the object's prototype instead. */
function define(record: Record<string, unknown>, key: string, value: unknown) {
  Object.defineProperty(record, key, { value, enumerable: true, writable: true, configurable: true })
}
