import { Track, type Room, type RoomEventCallbacks } from 'livekit-client'
import type { VoiceContext } from '../session/context'

/** The session as the parts of one media room see it. */
export interface Link extends VoiceContext {
  room: Room
  /** False once the session has left this media room. */
  isCurrent(): boolean
  /** Hears the room's event for as long as it is current. */
  on<Event extends keyof RoomEventCallbacks>(event: Event, listener: RoomEventCallbacks[Event]): void
}

/** Identities are `u-<user id>`; a device may add a dot and more. */
export function voiceIdentityUserId(identity: string): number | null {
  const digits = /^u-(\d+)(?:\.|$)/.exec(identity)?.[1]
  return digits ? Number(digits) : null
}

export const microphoneOf = (room: Room) => room.localParticipant.getTrackPublication(Track.Source.Microphone)

/** What the device captures; `mediaStreamTrack` is the processor's output where there is one. */
export const rawTrackOf = (track: Track | undefined): MediaStreamTrack | undefined =>
  track && (track.mediaStream?.getAudioTracks()[0] ?? track.mediaStreamTrack)
