import { RoomEvent, Track, type RemoteAudioTrack } from 'livekit-client'
import { onScopeDispose, watch } from 'vue'
import { outliveDevice } from '../outlive-device'
import { outputVolume } from '../preferences/settings'
import { voiceIdentityUserId, type Link } from './link'

const RETRY_MS = 1000

/**
 * Plays the other members at their volumes. Each track gets its own gain node. The media client's own volume would
 * start at 100 % and slide to its value, so a deafened user would hear every member who arrives.
 */
export function playRemoteAudio({ on, state, memberVolumes, userId }: Link, mix: AudioContext): void {
  /** The tracks that are playing. The media client releases their elements before it reports the end of a track. */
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

  /** Restarts an element. Elements stop forever when their sound device fails, and are then silent in `mix`, too. */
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
    // The sound is played by `mix`, because only web audio supports volumes above 100 %.
    element.muted = true
    element.addEventListener('error', () => setTimeout(playAnew, RETRY_MS, track, element))
    document.body.append(element)
    playing.set(track, { identity, volume, element })
    void mix.resume()
  }

  /**
   * Suspends `mix` when there is nobody to hear. A running `mix` keeps the sound device awake, which costs more than
   * the rest of a quiet room. If it is suspended while it starts, it never plays again, so this waits for the start.
   */
  function restWhenEmpty() {
    if (playing.size > 0) return
    const rest = () => (playing.size === 0 ? mix.suspend() : undefined)
    // Both calls fail if `mix` is closed.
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
    // The user's own phone may be in the same room. Its sound would be an echo.
    if (track.kind !== Track.Kind.Audio || voiceIdentityUserId(identity) === userId()) return
    play(track as RemoteAudioTrack, identity)
  })
  on(RoomEvent.TrackUnsubscribed, stopPlaying)
  // The media client starts `mix` while it connects, so suspending it earlier has no effect.
  on(RoomEvent.Connected, restWhenEmpty)
  onScopeDispose(() => playing.forEach((_entry, track) => stopPlaying(track)))
}
