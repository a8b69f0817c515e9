export type Json = null | boolean | number | string | Json[] | { [key: string]: Json }

/** Whether a property may hold cookies, which no report may contain. `cookieEnabled` only says if they are allowed. */
export const isCookieKey = (key: string) => /cookie/i.test(key) && key.toLowerCase() !== 'cookieenabled'

export function textOf(value: unknown): string {
  try {
    return String(value)
  } catch {
    return Object.prototype.toString.call(value)
  }
}

/** Returns the result of `read`, or a marker if `read` throws: getters and proxies of a broken page may throw. */
export function attempt<T>(read: () => T): T | { $unavailable: string } {
  try {
    return read()
  } catch (error) {
    return { $unavailable: textOf(error) }
  }
}

/** Properties that describe an error. Errors often inherit them, so they may be missing among the error's own keys. */
const inheritedKeys = ['name', 'message', 'stack', 'cause', 'code']

/**
 * Returns a copy that JSON can represent, with markers for everything else. A value that is nested thousands of levels
 * deep overflows the stack here. The caller then sends its report without the value.
 */
export function safeSerialize(value: unknown): Json {
  const paths = new Map<object, string>()

  function visit(current: unknown, path: string): Json {
    if (current === null || typeof current === 'string' || typeof current === 'boolean') return current
    if (current === undefined) return { $type: 'undefined' }
    if (typeof current === 'number') {
      return Number.isFinite(current) ? current : { $type: 'number', value: String(current) }
    }
    if (typeof current !== 'object') return { $type: typeof current, value: textOf(current) }

    const first = paths.get(current)
    if (first !== undefined) return { $ref: first }
    paths.set(current, path)

    const leaf = attempt(() => describeLeaf(current))
    if (leaf !== undefined) return leaf
    if (Array.isArray(current)) {
      return Array.from({ length: current.length }, (_, index) =>
        visit(
          attempt(() => current[index]),
          `${path}[${index}]`,
        ),
      )
    }
    if (current instanceof Map) {
      const entries = [...current].filter(([key]) => typeof key !== 'string' || !isCookieKey(key))
      return {
        $type: 'Map',
        entries: entries.map(([key, item], index) => [
          visit(key, `${path}.entries[${index}].key`),
          visit(item, `${path}.entries[${index}].value`),
        ]),
      }
    }
    if (current instanceof Set) {
      return {
        $type: 'Set',
        values: [...current].map((item, index) => visit(item, `${path}.values[${index}]`)),
      }
    }
    return visitMembers(current, path)
  }

  function visitMembers(current: object, path: string): Json {
    const keys = attempt(() => {
      const own = Reflect.ownKeys(current)
      return [...own, ...inheritedKeys.filter((key) => !own.includes(key) && key in current)]
    })
    if (!Array.isArray(keys)) return keys
    const members: [string, Json][] = []
    for (const key of keys) {
      const name = typeof key === 'symbol' ? `[${String(key)}]` : key
      if (isCookieKey(name)) continue
      const member = attempt(() => (current as Record<PropertyKey, unknown>)[key])
      members.push([name, visit(member, `${path}[${JSON.stringify(name)}]`)])
    }
    return Object.fromEntries(members)
  }

  return visit(value, '$')
}

/** Describes special objects, such as dates or documents, by a few facts. Returns undefined for all others. */
function describeLeaf(value: object): Json | undefined {
  if (typeof window !== 'undefined' && value === window) return { $type: 'Window', url: window.location.href }
  if (typeof Document !== 'undefined' && value instanceof Document) {
    return { $type: 'Document', url: value.URL, referrer: value.referrer }
  }
  if (typeof Node !== 'undefined' && value instanceof Node) {
    return 'outerHTML' in value
      ? { $type: value.nodeName, outerHTML: String(value.outerHTML) }
      : { $type: value.nodeName, nodeValue: value.nodeValue }
  }
  if (value instanceof Date) {
    return { $type: 'Date', value: Number.isNaN(value.getTime()) ? 'Invalid Date' : value.toISOString() }
  }
  if (value instanceof RegExp) return { $type: 'RegExp', value: String(value) }
  if (typeof Headers !== 'undefined' && value instanceof Headers) {
    return Object.fromEntries([...value].filter(([name]) => !isCookieKey(name)))
  }
  if (value instanceof ArrayBuffer) return { $type: 'ArrayBuffer', bytes: [...new Uint8Array(value)] }
  if (ArrayBuffer.isView(value)) {
    const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    return { $type: Object.prototype.toString.call(value).slice(8, -1), bytes: [...bytes] }
  }
  return undefined
}
