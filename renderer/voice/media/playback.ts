import { RoomEvent, Track, type RemoteParticipant } from 'livekit-client'
import { onScopeDispose, watch } from 'vue'
import { outputVolume } from '../preferences/settings'
import type { Link } from './link'

/** Identities are `u-<user id>`; a device may add a dot and more. */
export function voiceIdentityUserId(identity: string): number | null {
  const digits = /^u-(\d+)(?:\.|$)/.exec(identity)?.[1]
  return digits ? Number(digits) : null
}

/** Plays the others at their volumes, and says who speaks. */
export function playRemoteAudio({ room, on, state, memberVolumes, userId }: Link): void {
  const isUser = (identity: string) => voiceIdentityUserId(identity) === userId()

  function playbackVolume({ identity }: RemoteParticipant): number {
    if (state.deafened) return 0
    const memberId = voiceIdentityUserId(identity)
    return (
      (outputVolume.value / 100) * (memberId === null ? 1 : memberVolumes.participantVolume(memberId) / 100)
    )
  }
  const applyVolume = (participant: RemoteParticipant) => participant.setVolume(playbackVolume(participant))

  watch(
    [() => state.deafened, outputVolume, memberVolumes.volumes],
    () => room.remoteParticipants.forEach(applyVolume),
    { flush: 'sync' },
  )

  /** Kept here: the media client has let go of a track's elements by the time it reports the track as gone. */
  const elements = new Map<Track, HTMLMediaElement>()
  function stopPlaying(track: Track) {
    track.detach()
    elements.get(track)?.remove()
    elements.delete(track)
  }
  on(RoomEvent.TrackUnsubscribed, stopPlaying)
  onScopeDispose(() => elements.forEach((_element, track) => stopPlaying(track)))

  on(RoomEvent.TrackSubscribed, (track, _publication, participant) => {
    // The user's own phone in the same room would be an echo.
    if (track.kind !== Track.Kind.Audio || isUser(participant.identity)) return
    const element = track.attach()
    // The sound goes through the web audio mix, which alone can play above 100 %.
    element.muted = true
    applyVolume(participant)
    document.body.append(element)
    elements.set(track, element)
  })

  on(RoomEvent.ActiveSpeakersChanged, (speakers) => {
    state.speakers = speakers.map(({ identity, name, isLocal }) => ({
      identity,
      userId: voiceIdentityUserId(identity),
      name: name ?? '',
      local: isLocal || isUser(identity),
    }))
  })
}
