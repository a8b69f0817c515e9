import { SignalRequest, SignalResponse } from '@livekit/protocol'
import type { Page } from 'playwright-core'

/** Lets a test delay the media server's messages to a page, from the page's next load on. */
export async function tapMediaLine(page: Page) {
  const seen = new Set<string | undefined>()
  let waiting: (() => void)[] | undefined
  await page.routeWebSocket(/\/livekit\//, (client) => {
    const server = client.connectToServer()
    client.onMessage((message) => {
      seen.add(SignalRequest.fromBinary(message as Buffer).message.case)
      server.send(message)
    })
    server.onMessage((message) => {
      seen.add(SignalResponse.fromBinary(message as Buffer).message.case)
      if (waiting) waiting.push(() => client.send(message))
      else client.send(message)
    })
  })
  return {
    /** Holds back all messages from the server until `deliver`. */
    hold() {
      seen.clear()
      waiting = []
    },
    deliver() {
      waiting?.forEach((arrive) => arrive())
      waiting = undefined
    },
    /** Whether a signal of this kind has been sent since `hold`, by either side. */
    has: (signal: string) => seen.has(signal),
  }
}
