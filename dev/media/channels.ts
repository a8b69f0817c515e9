import { DisconnectReason, TrackType } from '@livekit/protocol'
import type { WebSocket } from 'ws'
import { createChannel, type Channel } from './channel'
import { refuseResume, serveClient } from './client'
import type { Member } from './member'
import { seatTeammate, type Teammate } from './teammate'
import type { Grant } from './token'

const REVIEW_MS = 100
/** How long a member without rights stays, as on a real server. Clients that leave by themselves are gone by then. */
const REMOVAL_MS = 1_000

export interface MediaDeps {
  now: () => number
  /** What a member may do in a channel at present. Null if the platform doesn't allow them in it. */
  rights: (channel: string, identity: string) => { canPublish: boolean } | null
  log: (line: string) => void
}

export type Channels = ReturnType<typeof createChannels>

/** Keeps every channel that has members, and enforces what the platform allows them. */
export function createChannels({ rights, log }: MediaDeps) {
  const channels = new Map<string, Channel>()
  const unwantedSince = new WeakMap<Member, number>()
  const everybody = () => [...channels.values()].flatMap((channel) => [...channel.members])

  function open(name: string) {
    const channel = channels.get(name) ?? createChannel(name)
    channels.set(name, channel)
    return channel
  }

  function reviewMember(channel: Channel, member: Member) {
    const allowed = rights(channel.name, member.identity)
    if (allowed) {
      unwantedSince.delete(member)
      return channel.allow(member, allowed.canPublish)
    }
    const since = unwantedSince.get(member) ?? performance.now()
    unwantedSince.set(member, since)
    if (performance.now() - since >= REMOVAL_MS) member.end(DisconnectReason.PARTICIPANT_REMOVED)
  }

  function review() {
    for (const channel of channels.values()) {
      for (const member of channel.members) reviewMember(channel, member)
      channel.reviewSpeakers()
      if (!channel.members.size) channels.delete(channel.name)
    }
  }
  const timer = setInterval(review, REVIEW_MS).unref()

  function end(identity: string, reason?: DisconnectReason) {
    for (const member of everybody()) if (member.identity === identity) member.end(reason)
  }

  return {
    review,
    serve(socket: WebSocket, grant: Grant, resumes: boolean) {
      if (resumes) return refuseResume(socket)
      // The token may list old rights, which are replaced here. Only a real server sends a new token when they change.
      serveClient(socket, { ...grant, ...rights(grant.channel, grant.identity) }, open(grant.channel), log)
    },
    speak(grant: Grant, on: boolean) {
      const channel = open(grant.channel)
      const teammate = (channel.find(grant.identity) as Teammate | undefined) ?? seatTeammate(grant, channel)
      teammate.speak(on)
    },
    mute(name: string, identity: string) {
      const channel = channels.get(name)
      const member = channel?.find(identity)
      if (member) channel?.mute(member)
    },
    cut: (identity: string) => end(identity),
    remove: (identity: string) => end(identity, DisconnectReason.PARTICIPANT_REMOVED),
    members: () =>
      everybody().map(({ identity, channel, publications }) => ({
        identity,
        channel,
        tracks: [...publications].map(({ info, packets }) => ({
          kind: info.type === TrackType.AUDIO ? ('audio' as const) : ('video' as const),
          muted: info.muted,
          packets,
        })),
      })),
    stop() {
      clearInterval(timer)
      for (const member of everybody()) member.end()
    },
  }
}
