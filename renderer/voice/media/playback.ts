import { RoomEvent, Track, type RemoteAudioTrack } from 'livekit-client'
import { onScopeDispose, watch } from 'vue'
import { outliveDevice } from '../outlive-device'
import { outputVolume } from '../preferences/settings'
import { voiceIdentityUserId, type Link } from './link'

const RETRY_MS = 1000

/**
 * Plays the others at their volumes. Each track gets a gain of ours: the media client's own
 * volume starts at full and glides to its value, so a deafened user would hear whoever has just arrived.
 */
export function playRemoteAudio({ on, state, memberVolumes, userId }: Link, mix: AudioContext): void {
  /** With their elements: the media client has let go of those by the time it reports a track as gone. */
  const playing = new Map<Track, { identity: string; volume: GainNode; element: HTMLMediaElement }>()
  outliveDevice(mix, () => playing.size > 0)

  function playbackVolume(identity: string): number {
    if (state.deafened) return 0
    const memberId = voiceIdentityUserId(identity)
    return (
      (outputVolume.value / 100) * (memberId === null ? 1 : memberVolumes.participantVolume(memberId) / 100)
    )
  }

  function applyVolumes() {
    for (const { identity, volume } of playing.values()) volume.gain.value = playbackVolume(identity)
  }
  watch([() => state.deafened, outputVolume, memberVolumes.volumes], applyVolumes, { flush: 'sync' })

  /** An element stops for good when its sound device fails, and a track that no element plays is silent in the mix, too. */
  function playAnew(track: Track, element: HTMLMediaElement) {
    if (!playing.has(track)) return
    const { srcObject } = element
    element.srcObject = null
    element.srcObject = srcObject
    element.play().catch(() => {})
  }

  function play(track: RemoteAudioTrack, identity: string) {
    const volume = mix.createGain()
    volume.gain.value = playbackVolume(identity)
    track.setWebAudioPlugins([volume])
    const element = track.attach()
    // The sound goes through the web audio mix, which alone can play above 100 %.
    element.muted = true
    element.addEventListener('error', () => setTimeout(playAnew, RETRY_MS, track, element))
    document.body.append(element)
    playing.set(track, { identity, volume, element })
    void mix.resume()
  }

  /**
   * A mix that runs keeps the sound device awake: beside a game that costs more than all the rest of a quiet room.
   * Suspended while it still starts, it says ever after that it runs and stands still: nobody would be heard any more.
   */
  function restWhenEmpty() {
    if (playing.size > 0) return
    const rest = () => (playing.size === 0 ? mix.suspend() : undefined)
    // A closed mix refuses both.
    mix
      .resume()
      .then(rest)
      .catch(() => {})
  }

  function stopPlaying(track: Track) {
    track.detach()
    playing.get(track)?.element.remove()
    playing.delete(track)
    restWhenEmpty()
  }

  on(RoomEvent.TrackSubscribed, (track, _publication, { identity }) => {
    // The user's own phone in the same room would be an echo.
    if (track.kind !== Track.Kind.Audio || voiceIdentityUserId(identity) === userId()) return
    play(track as RemoteAudioTrack, identity)
  })
  on(RoomEvent.TrackUnsubscribed, stopPlaying)
  // Not before: the media client starts the mix while it connects.
  on(RoomEvent.Connected, restWhenEmpty)
  onScopeDispose(() => playing.forEach((_entry, track) => stopPlaying(track)))
}
