import { randomBytes } from 'node:crypto'
import {
  ParticipantInfo,
  ParticipantInfo_State,
  type DisconnectReason,
  type SignalResponse,
  type TrackInfo,
} from '@livekit/protocol'
import type { RtpPacket } from 'werift'
import type { Grant } from './token'

export type Signal = SignalResponse['message']

export const newSid = (prefix: 'RM' | 'PA' | 'TR') => `${prefix}_${randomBytes(6).toString('hex')}`

/** One track that a member sends. */
export interface Publication {
  info: TrackInfo
  listeners: Set<(packet: RtpPacket) => void>
  packets: number
  /** When a packet last carried sound, on the monotonic clock. */
  soundAt: number
}

export const createPublication = (info: TrackInfo): Publication => ({
  info,
  listeners: new Set(),
  packets: 0,
  soundAt: -Infinity,
})

export function forward(publication: Publication, packet: RtpPacket, hasSound: boolean) {
  publication.packets++
  if (publication.info.muted) return
  if (hasSound) publication.soundAt = performance.now()
  for (const listener of publication.listeners) listener(packet)
}

/** Somebody in a channel: a client, or a teammate who has none. */
export interface Member extends Grant {
  sid: string
  publications: Set<Publication>
  /** Grows with each update. Clients ignore an update with an older version than they know. */
  version: number
  tell(signal: Signal): void
  /** Starts to send another member's track to this member. Returns a function that stops it. */
  hear(from: Member, publication: Publication): () => void
  /** Ends the connection. Without a reason it just breaks, and a client connects again by itself. */
  end(reason?: DisconnectReason): void
}

export const participantInfo = (member: Member, state = ParticipantInfo_State.ACTIVE) =>
  new ParticipantInfo({
    sid: member.sid,
    identity: member.identity,
    name: member.name,
    state,
    version: member.version,
    tracks: [...member.publications].map(({ info }) => info),
    permission: { canPublish: member.canPublish, canSubscribe: true, canPublishData: true },
  })
