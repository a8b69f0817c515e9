import {
  DisconnectReason,
  MuteTrackRequest,
  ParticipantInfo_State,
  ParticipantUpdate,
  SpeakersChanged,
  TrackType,
  TrackUnpublishedResponse,
} from '@livekit/protocol'
import { newSid, participantInfo, type Member, type Publication, type Signal } from './member'

/** A member still counts as speaking this long after the last sound, so that a pause between words doesn't end it. */
const SPEAKING_HOLD_MS = 400

export type Channel = ReturnType<typeof createChannel>

/** Members who hear each other. Video isn't sent to anybody: on a real server, a recorder would take it. */
export function createChannel(name: string) {
  const members = new Set<Member>()
  let hearings: { from: Member; listener: Member; publication: Publication; stop: () => void }[] = []
  let speaking: Member[] = []

  function tellAll(signal: Signal) {
    for (const member of members) member.tell(signal)
  }

  function announce(member: Member, state?: ParticipantInfo_State) {
    member.version++
    const participants = [participantInfo(member, state)]
    tellAll({ case: 'update', value: new ParticipantUpdate({ participants }) })
  }

  function connect(from: Member, publication: Publication, listener: Member) {
    if (listener === from || publication.info.type !== TrackType.AUDIO) return
    hearings.push({ from, listener, publication, stop: listener.hear(from, publication) })
  }

  function disconnect(ends: (hearing: (typeof hearings)[number]) => boolean) {
    for (const hearing of hearings.filter(ends)) hearing.stop()
    hearings = hearings.filter((hearing) => !ends(hearing))
  }

  const isHeard = (sid: string, by: Member) =>
    hearings.some(({ from, listener }) => from.sid === sid && listener === by)

  function unpublish(member: Member, publication: Publication) {
    if (!member.publications.delete(publication)) return
    announce(member)
    disconnect((hearing) => hearing.publication === publication)
  }

  const find = (identity: string) => [...members].find((member) => member.identity === identity)

  return {
    name,
    sid: newSid('RM'),
    members: members as ReadonlySet<Member>,
    find,
    announce,
    unpublish,

    /** Adds a member. `greet` is called with the others before anything else is sent to the new member. */
    join(member: Member, greet: (others: Member[]) => void = () => {}) {
      find(member.identity)?.end(DisconnectReason.DUPLICATE_IDENTITY)
      const others = [...members]
      greet(others)
      announce(member)
      members.add(member)
      for (const other of others) for (const sent of other.publications) connect(other, sent, member)
    },

    leave(member: Member) {
      if (!members.delete(member)) return
      announce(member, ParticipantInfo_State.DISCONNECTED)
      disconnect(({ listener, publication }) => listener === member || member.publications.has(publication))
    },

    publish(member: Member, publication: Publication) {
      member.publications.add(publication)
      announce(member)
      for (const listener of members) connect(member, publication, listener)
    },

    /** Sets whether a member may publish. If not, the member's tracks are removed. */
    allow(member: Member, canPublish: boolean) {
      if (member.canPublish === canPublish) return
      member.canPublish = canPublish
      announce(member)
      if (canPublish) return
      for (const publication of member.publications) {
        const value = new TrackUnpublishedResponse({ trackSid: publication.info.sid })
        member.tell({ case: 'trackUnpublished', value })
        unpublish(member, publication)
      }
    },

    /** Closes the member's microphone, which they may open again. */
    mute(member: Member) {
      for (const { info } of member.publications) {
        if (info.type !== TrackType.AUDIO || info.muted) continue
        info.muted = true
        member.tell({ case: 'mute', value: new MuteTrackRequest({ sid: info.sid, muted: true }) })
        announce(member)
      }
    },

    /**
     * Tells the members who speaks, and repeats it, as a real server does with each new level: a client that is still
     * connecting misses the first message. Members only hear of themselves and of those whose track they hear.
     */
    reviewSpeakers() {
      const since = performance.now() - SPEAKING_HOLD_MS
      const sounds = ({ soundAt, info }: Publication) => soundAt > since && !info.muted
      const before = speaking
      speaking = [...members].filter(({ publications }) => [...publications].some(sounds))
      const speakers = [...new Set([...before, ...speaking])].map((member) => {
        const active = speaking.includes(member)
        return { sid: member.sid, active, level: active ? 0.5 : 0 }
      })
      for (const member of members) {
        const heard = speakers.filter(({ sid }) => sid === member.sid || isHeard(sid, member))
        if (heard.length)
          member.tell({ case: 'speakersChanged', value: new SpeakersChanged({ speakers: heard }) })
      }
    },
  }
}
