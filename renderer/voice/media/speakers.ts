import { ConnectionState, RoomEvent, Track, type Participant } from 'livekit-client'
import { voiceIdentityUserId, type Link } from './link'

/** Says who speaks. */
export function followSpeakers({ room, on, state, userId }: Link): void {
  function show(speakers: Participant[]) {
    state.speakers = speakers.map(({ identity, name, isLocal }) => {
      const speakerId = voiceIdentityUserId(identity)
      return { identity, userId: speakerId, name: name ?? '', local: isLocal || speakerId === userId() }
    })
  }
  on(RoomEvent.ActiveSpeakersChanged, show)

  // The media client keeps a speaker until it hears that they have stopped. It never hears that of somebody who left or
  // took their microphone back in the middle of a word, or who fell silent while the connection was broken.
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
