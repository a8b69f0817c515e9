/*
 * Runs voice and teams for rooms: who may speak, what each member's microphone does, and which
 * channel they are in. A seat's team id and team revision together name its channel. Moving to a
 * team changes the revision and clears the voice state, and the client's next report must carry
 * the new pair to be accepted. Changes are written to the seat or room first and pushed
 * afterwards, because the pushes are built from the stored state.
 */
import type {
  RoomTeamsSnapshot,
  VoiceParticipantState,
  VoicePolicy,
  VoiceToken,
} from '@vostrala/api/records/voice'
import { signGrant, type MediaServer } from '../../../media'
import type { Call } from '../../http/call'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { User } from '../../world/people'
import type { Room, Seat } from '../../world/rooms'
import { hostedRoom, memberIds, seatedRoom, seatOf } from './lookup'
import { canSpeak, mediaGrant, mediaIdentity, mediaUrl, voiceChannel } from './media-server'
import { teamsSnapshot, type RoomPushes } from './pushes'

/**
 * A seat without a voice state reads as microphone off and not deaf. The caller has to show
 * separately that the member isn't in voice at all, as tellState does with `left`.
 */
const voiceState = ({ user_id, voice, team_id, team_revision }: Seat): VoiceParticipantState => ({
  user_id,
  mic: voice?.mic ?? false,
  deaf: voice?.deaf ?? false,
  channel_id: team_id,
  channel_revision: team_revision,
})

export function createVoice(world: World, api: Routes, pushes: RoomPushes, media: MediaServer) {
  const { hub } = world

  // Call this after changing the seat or the room, because canSpeak works from their current
  // values.
  function tellPermission(room: Room, seat: Seat) {
    media.review()
    hub.push(seat.user_id, {
      type: 'push.voice.permission',
      room_id: room.id,
      can_publish: canSpeak(room, seat),
    })
  }

  function tellState(room: Room, seat: Seat) {
    const left = seat.voice ? undefined : true
    hub.push(memberIds(room), { type: 'push.voice_state', room_id: room.id, ...voiceState(seat), left })
  }

  /** Closes all microphones but the host's, and reports this for teammates. Clients report it themselves. */
  function closeMicrophones(room: Room) {
    for (const seat of room.seats) {
      if (seat.user_id === room.host_user_id) continue
      // The media server is told about every member but the host, whether or not a microphone is
      // known to be open. The stored state changes only below, for people who are offline and had
      // it open.
      media.mute(voiceChannel(room, seat), mediaIdentity(seat.user_id))
      if (!seat.voice?.mic || hub.isOnline(seat.user_id)) continue
      seat.voice.mic = false
      tellState(room, seat)
    }
  }

  // The client needs the returned channel id and revision for its own reports, since `update`
  // drops those that don't match the seat. The participants come from all teams of the room, and
  // `channel_id` tells them apart.
  api.signedIn('POST /rooms/{id}/voice/token', (call, user): VoiceToken => {
    const { room, seat } = seatedRoom(world, call.id(), user)
    const can_publish = canSpeak(room, seat)
    return {
      url: mediaUrl(call),
      token: signGrant(mediaGrant(user, voiceChannel(room, seat), can_publish), world.clock.now()),
      ice_servers: [],
      channel_id: seat.team_id,
      channel_revision: seat.team_revision,
      can_publish,
      participants: room.seats.filter((entry) => entry.voice).map(voiceState),
    }
  })

  api.signedIn('POST /rooms/{id}/voice/mute', (call, user) => {
    const room = hostedRoom(world, call.id(), user)
    const seat = seatOf(room, call.number('user_id') ?? 0)
    if (!seat) refuse(400, 'not_in_room', '对方已经离开房间')
    seat.voice_muted = call.flag('muted')
    tellPermission(room, seat)
    // The member list carries `voice_muted`, so everybody in the room needs it again, not only the
    // person concerned.
    pushes.members(room)
    return {}
  })

  api.signedIn('POST /rooms/{id}/voice/policy', (call, user): VoicePolicy => {
    const room = hostedRoom(world, call.id(), user)
    room.voice_mute_all = call.flag('mute_all')
    room.voice_allow_unmute = call.flag('allow_unmute')
    const { voice_mute_all, voice_allow_unmute } = room
    // Both flags are already on the room here, so each permission follows the new policy.
    // Switching the general mute off opens no microphone; it only sends new permissions.
    for (const seat of room.seats) tellPermission(room, seat)
    if (voice_mute_all) closeMicrophones(room)
    pushes.state(room, { voice_mute_all, voice_allow_unmute })
    return { mute_all: voice_mute_all, allow_unmute: voice_allow_unmute }
  })

  api.signedIn('GET /rooms/{id}/teams', (call, user) =>
    teamsSnapshot(seatedRoom(world, call.id(), user).room),
  )

  // Shared by both team routes. Members may move themselves, and the host may move anybody.
  // `teamId` runs only after these checks, so a refused move never creates a team.
  function moveTo(call: Call, user: User, memberId: number, teamId: (room: Room) => number) {
    const { room } = seatedRoom(world, call.id(), user)
    const seat = seatOf(room, memberId)
    if (!seat) refuse(400, 'not_in_room', '对方已经离开房间')
    if (user.id !== memberId && user.id !== room.host_user_id)
      refuse(403, 'not_host', '只有房主可以调整别人的队伍')
    // The old team must be read before the next line overwrites it, because the push reports where
    // the member came from.
    const from_team_id = seat.team_id
    seat.team_id = teamId(room)
    // The counter belongs to the room, and the seat takes its new value: from 7, both become 8.
    // Leaving a team and coming back therefore gives a different revision, and late reports from
    // the first stay don't match.
    seat.team_revision = ++room.teams_revision
    seat.voice = null
    // Teams without members are dropped. This has to follow the move: a team just created has
    // nobody in it until the seat points to it, and would be removed at once.
    const inUse = new Set(room.seats.map((entry) => entry.team_id))
    room.teams = room.teams.filter((team) => inUse.has(team.id))
    const snapshot: RoomTeamsSnapshot = {
      ...teamsSnapshot(room),
      change: { member_id: memberId, from_team_id, to_team_id: seat.team_id, actor_id: user.id },
    }
    hub.push(memberIds(room), { type: 'push.room.teams', room_id: room.id, ...snapshot })
    return snapshot
  }

  api.signedIn('POST /rooms/{id}/teams', (call, user) =>
    moveTo(call, user, call.number('user_id') ?? user.id, (room) => {
      const names = room.teams.map((team) => team.name)
      // Takes the lowest free number: if 1 队 and 3 队 exist, the new team is 2 队. Once 1 to 9 are
      // taken, it is 10.
      const number = [1, 2, 3, 4, 5, 6, 7, 8, 9].find((entry) => !names.includes(`${entry} 队`)) ?? 10
      const team = { id: world.nextId(), name: `${number} 队` }
      room.teams.push(team)
      return team.id
    }),
  )

  api.signedIn('PUT /rooms/{id}/members/{userID}/team', (call, user) =>
    moveTo(call, user, call.id('userID'), (room) => {
      // A missing team becomes 0, which skips the search in `room.teams` and is stored as the
      // seat's team id.
      const wanted = call.number('team_id') ?? 0
      if (wanted && !room.teams.some((team) => team.id === wanted))
        refuse(400, 'team_not_found', '队伍已经解散')
      return wanted
    }),
  )

  return {
    /** Called when the host has changed. A host can always speak, and the old host must follow the policy again. */
    followHost(room: Room) {
      // The new host's own mute is lifted before permissions are sent, so that it can't outlast
      // the change of host.
      const host = seatOf(room, room.host_user_id)
      if (host) host.voice_muted = false
      for (const seat of room.seats) tellPermission(room, seat)
    },

    /** A client's own voice state, as it arrives over the socket. */
    update(user: User, state: Record<string, unknown>) {
      // The fields come from a socket and may hold anything. A room id that isn't a number finds
      // no room, and the report is dropped without an answer.
      const room = world.rooms.get(Number(state.room_id))
      const seat = room && seatOf(room, user.id)
      if (!room || !seat) return
      // A state from the old channel is ignored: after changing teams, the client sends it again from the new one.
      if (state.channel_id !== seat.team_id || state.channel_revision !== seat.team_revision) return
      // Only a real `true` counts, so a text such as "true" leaves the microphone closed.
      seat.voice = state.left === true ? null : { mic: state.mic === true, deaf: state.deaf === true }
      tellState(room, seat)
      const claim = typeof state.mic_claim === 'string' ? state.mic_claim : ''
      if (!claim) return
      const held = room.microphones.get(user.id)
      // The first claim is stored with revision 1. A second client's claim gets the current owner
      // back unless it asks for a takeover, which makes it the owner with revision 2. As
      // `request_id` repeats the asking claim, a client has won if it equals `claim_id`.
      const owner =
        held && state.takeover !== true ? held : { claim_id: claim, revision: (held?.revision ?? 0) + 1 }
      room.microphones.set(user.id, owner)
      hub.push(user.id, {
        type: 'push.voice.microphone',
        room_id: room.id,
        user_id: user.id,
        ...owner,
        request_id: claim,
      })
    },
  }
}

export type Voice = ReturnType<typeof createVoice>
