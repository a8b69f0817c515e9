/** What this client and the realtime service say to each other: JSON texts over one WebSocket. */

/** A frame from the client. */
export interface SocketEnvelope {
  id: string
  type: ClientMessageType
  payload?: object
}
export type ClientMessageType =
  | 'ctl.auth'
  | 'ctl.ping'
  | 'ctl.club.preview'
  | `act.${string}`
  | `rt.${string}`

/** A frame from the server; its fields stand flat beside the type, and each is read where it is used. */
export interface ServerFrame {
  type: string
  [field: string]: unknown
}

/** The server's reply to the client frame of the same id. */
export interface SocketResponse {
  type: 'resp'
  id: string
  ok: boolean
  payload?: unknown
  error?: { code?: string; message?: string; fields?: Record<string, string> }
}

export const CloseCode = {
  /** The account is online in another client, or this client's online session has expired. */
  sessionTaken: 4001,
  /** The credentials no longer hold; the reason says why. */
  credentialsRevoked: 4003,
  tryAgainLater: 1013,
} as const

/** Everything that the server sends on its own. */
export type PushType =
  | `ctl.${'ready' | 'desync' | 'pong' | 'subs.reload'}`
  | `push.${'message' | 'message.revoked' | 'mention' | 'typing' | 'steward.typing'}`
  | `push.conv.${'read' | 'settings' | 'left'}`
  | `push.${'repair.inspect_request' | 'steward.presence'}`
  | `push.${'presence' | 'friend.request' | 'friend.accepted'}`
  | `push.${'profile' | 'club.updated' | 'resources' | 'membership' | 'catalog'}`
  | `push.room.${'members' | 'state' | 'netq' | 'teams'}`
  | `push.${'lobby' | 'gathering.host' | 'net.rotated' | 'net.revoked'}`
  | `push.${'voice.permission' | 'voice.microphone' | 'voice_state' | 'voice.channels'}`
  | `push.${'qr.scanned' | 'event.reminder' | 'medal.awarded'}`
  | `push.ticket.${'message' | 'status' | 'edit' | 'updated'}`
  | `push.support.${'note' | 'note.edit' | 'note.delete' | 'queue'}`
  | `push.audit.${'message' | 'rejected' | 'recheck'}`
