// Loaded at the first join, together with the media client.
import type { VoiceToken } from '@vostrala/api/records/voice'
import { ConnectionState, DisconnectReason, Room, RoomEvent } from 'livekit-client'
import { effectScope, onScopeDispose } from 'vue'
import { inTime } from '../../core/request'
import { defaultAudioDevice, micConstraints, outputDevice } from '../preferences/settings'
import type { VoiceContext } from '../session/context'
import { followDevices } from './devices'
import type { Link } from './link'
import { createMicrophone } from './microphone'
import { playRemoteAudio } from './playback'
import { followSpeakers } from './speakers'

/**
 * The media client waits three seconds to learn which protocol the server speaks. A machine that is busy starting a
 * game can miss that, and a single attempt would then end as "server out of reach".
 */
const CONNECT_ATTEMPTS = 3
/** All attempts together. A silent server would take the media client most of a minute. */
const CONNECT_MS = 30_000
/** The media client goes on for minutes, in which the user could do nothing about it. */
const RECONNECT_MS = 60_000

export type MediaRoom = ReturnType<typeof createMediaRoom>

/**
 * One connection to one voice channel, with everything that lasts as long as it does. Once closed it changes the
 * session's state no more, whatever it was still waiting for.
 */
export function createMediaRoom(context: VoiceContext, onDisconnected: (isReplaced?: boolean) => void) {
  const { state, trace } = context
  const mix = new AudioContext({ latencyHint: 'interactive' })
  const room = new Room({
    adaptiveStream: true,
    dynacast: true,
    webAudioMix: { audioContext: mix },
    audioCaptureDefaults: micConstraints(),
    audioOutput: { deviceId: defaultAudioDevice },
  })
  const scope = effectScope(true)
  let hasConnected = false
  let givingUp: ReturnType<typeof setTimeout> | undefined

  const link: Link = {
    ...context,
    room,
    isCurrent: () => scope.active,
    on(event, listener) {
      const guarded = (...args: unknown[]) =>
        scope.active && (listener as (...args: unknown[]) => void)(...args)
      room.on(event, guarded as typeof listener)
    },
  }
  const { microphone, devices } = scope.run(() => {
    playRemoteAudio(link, mix)
    onScopeDispose(() => {
      clearTimeout(givingUp)
      void mix.close()
    })
    followSpeakers(link)
    const microphone = createMicrophone(link)
    return { microphone, devices: followDevices(link, microphone) }
  })!

  link.on(RoomEvent.ConnectionStateChanged, (connection) => {
    trace('connection.changed', { connection })
    if (!hasConnected) return
    if (connection === ConnectionState.Reconnecting || connection === ConnectionState.SignalReconnecting) {
      state.status = 'reconnecting'
      givingUp ??= setTimeout(onDisconnected, RECONNECT_MS)
    } else if (connection === ConnectionState.Connected) {
      clearTimeout(givingUp)
      givingUp = undefined
      state.status = 'connected'
      microphone.resume()
      context.sendVoiceState()
      devices.switchOutput()
    }
  })
  // A failed connect is announced here too, before it rejects; the join tells the user why.
  link.on(RoomEvent.Disconnected, (reason) => {
    if (hasConnected) onDisconnected(reason === DisconnectReason.DUPLICATE_IDENTITY)
  })

  return {
    microphone,
    async connect({ url, token, ice_servers: iceServers }: VoiceToken) {
      const options = {
        maxRetries: CONNECT_ATTEMPTS,
        ...(iceServers.length > 0 && { rtcConfig: { iceServers } }),
      }
      await inTime(room.connect(url, token, options), CONNECT_MS)
      hasConnected = true
      if (!scope.active) await room.disconnect()
    },
    followOutputPreference() {
      if (outputDevice.value !== defaultAudioDevice) devices.switchOutput()
    },
    async close() {
      scope.stop()
      await room.disconnect().catch(() => {})
    },
  }
}
