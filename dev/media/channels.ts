import { DisconnectReason, TrackType } from '@livekit/protocol'
import type { WebSocket } from 'ws'
import { createChannel, type Channel } from './channel'
import { refuseResume, serveClient } from './client'
import type { Member } from './member'
import { seatTeammate, type Teammate } from './teammate'
import type { Grant } from './token'

const REVIEW_MS = 100
/** The platform's word takes a moment to reach a media server; a client that leaves by itself is gone by then. */
const REMOVAL_MS = 1_000

export interface MediaDeps {
  now: () => number
  /** What the platform lets somebody do in a channel right now; null when they don't belong there. */
  rights: (channel: string, identity: string) => { canPublish: boolean } | null
  log: (line: string) => void
}

export type Channels = ReturnType<typeof createChannels>

/** Every channel that has members, held to what the platform allows. */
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
      // A real server renews a client's token when its rights change; ours comes back with the old one.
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
