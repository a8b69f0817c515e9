const personalAttribute =
  /^(?:data-.*|value|placeholder|title|alt|aria-(?:label|description|valuetext)|srcdoc|action|formaction)$/i
const addressAttribute = /^(?:href|src|srcset|poster|xlink:href)$/i

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Returns a copy of a replay event without the user's data. Page addresses are replaced by the anonymous `pageUrl`. */
export function scrubEvent(event: object, pageUrl: string): Record<string, unknown> {
  const scrub = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(scrub)
    return isRecord(value) ? scrubRecord(value) : value
  }
  const scrubRecord = (record: Record<string, unknown>): Record<string, unknown> =>
    Object.fromEntries(
      Object.entries(record).map(([key, value]) => {
        if (key === 'href') return [key, pageUrl]
        // In a node, `attributes` is a map. In a mutation event, it is a list of changes, which contain such maps.
        if (key === 'attributes' && isRecord(value)) return [key, scrubRecord(scrubAttributes(value))]
        return [key, scrub(value)]
      }),
    )
  return scrubRecord(JSON.parse(JSON.stringify(event)) as Record<string, unknown>)
}

function scrubAttributes(attributes: Record<string, unknown>): Record<string, unknown> {
  const isStylesheet = attributes.rel === 'stylesheet'
  const kept = Object.entries(attributes).filter(
    ([name, value]) =>
      !personalAttribute.test(name) &&
      (isStylesheet || typeof value !== 'string' || !/^(?:xlink:)?href$/i.test(name)),
  )
  return Object.fromEntries(
    kept.map(([name, value]) => [
      name,
      typeof value === 'string' && addressAttribute.test(name) ? value.replace(/[?#][^\s,]*/g, '') : value,
    ]),
  )
}
