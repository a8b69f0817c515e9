export interface ReplayEvent {
  type: number | string
  /** Milliseconds. */
  timestamp?: number
  data?: unknown
}

/** The collector's limit for one request, in bytes. */
const largestBody = 500_000
const largestBuffer = 100

const encoder = new TextEncoder()
export const byteLength = (text: string) => encoder.encode(text).length

/**
 * Collects replay events and sends them in batches that the collector accepts. The collector orders batches by their
 * timestamps in whole seconds, so each batch gets a later second than the previous one.
 */
export function createReplaySender(websiteId: string, post: (body: string, final: boolean) => void) {
  let buffer: string[] = []
  let buffered = 0
  let lastTimestamp = 0

  const write = (events: string[], timestamp: number) =>
    `{"type":"record","payload":{"website":${JSON.stringify(websiteId)},"events":[${events.join(',')}],"timestamp":${timestamp}}}`
  const room = largestBody - byteLength(write([], Math.floor(Date.now() / 1000)))

  function send(events: string[], final = false) {
    lastTimestamp = Math.max(Math.floor(Date.now() / 1000), lastTimestamp + 1)
    post(write(events, lastTimestamp), final)
  }

  function flush(final = false) {
    if (buffer.length === 0) return
    const events = buffer
    buffer = []
    buffered = 0
    send(events, final)
  }

  return {
    flush,

    /** Adds an event. With `alone`, the event is sent immediately in its own batch, as a full snapshot must be. */
    add(event: ReplayEvent, alone = false) {
      const text = JSON.stringify(event)
      const size = byteLength(text)
      if (size > room) {
        flush()
        for (const fragment of splitEvent(event, text, room)) send([fragment])
        return
      }
      // Each event in the buffer is followed by a comma, which counts, too.
      if (alone || buffered + size > room) flush()
      buffer.push(text)
      buffered += size + 1
      if (alone || buffer.length >= largestBuffer) flush()
    },
  }
}

/** Splits an event into fragments. Their values, joined in the order of `index`, are the event's text. */
function splitEvent(event: ReplayEvent, text: string, room: number): string[] {
  const id = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`
  const timestamp = event.timestamp ?? Date.now()
  const write = (index: number, total: number, value: string) =>
    JSON.stringify({ type: 'umami:rrweb-event-fragment', timestamp, data: { id, index, total, value } })

  const values: string[] = []
  for (let start = 0; start < text.length; start += values.at(-1)!.length) {
    // The number of fragments isn't known yet. The longest possible number is used to measure the size.
    const fits = (end: number) =>
      byteLength(write(values.length, 999_999_999, text.slice(start, end))) <= room
    let end = start + 1
    let tooFar = Math.min(text.length, start + room) + 1
    while (tooFar - end > 1) {
      const middle = Math.floor((end + tooFar) / 2)
      if (fits(middle)) end = middle
      else tooFar = middle
    }
    values.push(text.slice(start, end))
  }
  return values.map((value, index) => write(index, values.length, value))
}
