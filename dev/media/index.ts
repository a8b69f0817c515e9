import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import type { Channels, MediaDeps } from './channels'
import { readGrant, type Grant } from './token'

export { signGrant, type Grant } from './token'

/** Where the media server answers, below the platform's origin. */
export const MEDIA_PATH = '/livekit'

export type MediaServer = ReturnType<typeof createMediaServer>

/**
 * A media server for one machine, which speaks as much of LiveKit's protocol as voice and match recording use. It only
 * knows the older address, `/rtc`. Clients use it when `/rtc/v1` is not found.
 */
export function createMediaServer(deps: MediaDeps) {
  const sockets = new WebSocketServer({ noServer: true })
  let channels: Channels | undefined
  let loading: Promise<Channels> | undefined
  // WebRTC takes half a second to load, and most runs of the platform never need it, so it is loaded on demand.
  const load = () => (loading ??= import('./channels').then((code) => (channels = code.createChannels(deps))))
  const grantOf = (query: URLSearchParams) => readGrant(query.get('access_token') ?? '', deps.now())

  return {
    /** Whether the token in the query is valid. Clients ask this after a refused socket, to learn the reason. */
    admits: (query: URLSearchParams) => grantOf(query) !== null,

    async upgrade(request: IncomingMessage, stream: Duplex, head: Buffer) {
      const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost')
      stream.on('error', () => stream.destroy())
      if (pathname !== `${MEDIA_PATH}/rtc`) return void stream.end('HTTP/1.1 404 Not Found\r\n\r\n')
      const grant = grantOf(searchParams)
      if (!grant) return void stream.end('HTTP/1.1 401 Unauthorized\r\n\r\n')
      const loaded = await load()
      sockets.handleUpgrade(request, stream, head, (socket) => {
        socket.on('error', () => socket.terminate())
        loaded.serve(socket, grant, searchParams.get('reconnect') === '1')
      })
    },

    /** Applies changed rights at once. Without this call, the server notices them a moment later. */
    review: () => channels?.review(),
    /** Makes somebody without a client hum in a channel, or fall silent. */
    speak: async (grant: Grant, on: boolean) => (await load()).speak(grant, on),
    /** Closes somebody's microphone in a channel. They can open it again while they may publish. */
    mute: (channel: string, identity: string) => channels?.mute(channel, identity),
    /** Breaks a client's connection. The client connects again by itself. */
    cut: (identity: string) => channels?.cut(identity),
    /** Ends a client's connection. The client doesn't connect again. */
    remove: (identity: string) => channels?.remove(identity),
    /** Who is connected, and how many packets each of their tracks has brought. */
    members: () => channels?.members() ?? [],
    stop: async () => (await loading)?.stop(),
  }
}
