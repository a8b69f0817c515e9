export interface ReplayEvent {
  type: number | string
  /** Milliseconds. */
  timestamp?: number
  data?: unknown
}

/** What the collector takes in one request, in bytes. */
const largestBody = 500_000
const largestBuffer = 100

const encoder = new TextEncoder()
export const byteLength = (text: string) => encoder.encode(text).length

/**
 * Collects replay events and sends them in batches that the collector accepts. Batches are ordered by their
 * timestamps, whole seconds, so that one counter runs over all of them, however many go out in a second.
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

    /** An event that must stand alone, like a full snapshot, goes out at once. */
    add(event: ReplayEvent, alone = false) {
      const text = JSON.stringify(event)
      const size = byteLength(text)
      if (size > room) {
        flush()
        for (const fragment of splitEvent(event, text, room)) send([fragment])
        return
      }
      // Each event in the buffer also costs its comma.
      if (alone || buffered + size > room) flush()
      buffer.push(text)
      buffered += size + 1
      if (alone || buffer.length >= largestBuffer) flush()
    },
  }
}

/** Joined in the order of their index, the values of the fragments are the event's text again. */
function splitEvent(event: ReplayEvent, text: string, room: number): string[] {
  const id = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`
  const timestamp = event.timestamp ?? Date.now()
  const write = (index: number, total: number, value: string) =>
    JSON.stringify({ type: 'umami:rrweb-event-fragment', timestamp, data: { id, index, total, value } })

  const values: string[] = []
  for (let start = 0; start < text.length; start += values.at(-1)!.length) {
    // The number of fragments is known at the end: until then the longest one stands for it.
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
