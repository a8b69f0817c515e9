import { ConnectionState, RoomEvent, Track, type Participant } from 'livekit-client'
import { voiceIdentityUserId, type Link } from './link'

/** Keeps the list of the people who are speaking up to date. */
export function followSpeakers({ room, on, state, userId }: Link): void {
  function show(speakers: Participant[]) {
    state.speakers = speakers.map(({ identity, name, isLocal }) => {
      const speakerId = voiceIdentityUserId(identity)
      return { identity, userId: speakerId, name: name ?? '', local: isLocal || speakerId === userId() }
    })
  }
  on(RoomEvent.ActiveSpeakersChanged, show)

  // The media client lists a speaker until it is told that they have stopped. It is never told so if they have left,
  // removed their microphone while speaking, or stopped while the connection was broken. This removes them.
  function keepOnly(speakers: Participant[]) {
    room.activeSpeakers = speakers
    show(speakers)
  }
  const letGo = (gone: Participant) => keepOnly(room.activeSpeakers.filter((one) => one !== gone))
  on(RoomEvent.ParticipantDisconnected, letGo)
  on(RoomEvent.TrackUnpublished, (_publication, participant) => {
    if (!participant.getTrackPublication(Track.Source.Microphone)) letGo(participant)
  })
  on(RoomEvent.ConnectionStateChanged, (connection) => {
    if (connection !== ConnectionState.Connected) keepOnly([])
  })
}
