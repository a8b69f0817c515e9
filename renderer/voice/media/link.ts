import { Track, type Room, type RoomEventCallbacks } from 'livekit-client'
import type { VoiceContext } from '../session/context'

/** The session and one media room, as all parts of that room use them. */
export interface Link extends VoiceContext {
  room: Room
  /** False once the session has left this media room. */
  isCurrent(): boolean
  /** Adds a listener to the media room. It is no longer called once the session has left the room. */
  on<Event extends keyof RoomEventCallbacks>(event: Event, listener: RoomEventCallbacks[Event]): void
}

/** Returns the user id in an identity such as `u-12` or `u-12.phone`, or null. */
export function voiceIdentityUserId(identity: string): number | null {
  const digits = /^u-(\d+)(?:\.|$)/.exec(identity)?.[1]
  return digits ? Number(digits) : null
}

export const microphoneOf = (room: Room) => room.localParticipant.getTrackPublication(Track.Source.Microphone)

/** Returns the track that the device captures. `mediaStreamTrack` may be the processor's output instead. */
export const rawTrackOf = (track: Track | undefined): MediaStreamTrack | undefined =>
  track && (track.mediaStream?.getAudioTracks()[0] ?? track.mediaStreamTrack)
