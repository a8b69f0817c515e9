// This folder is loaded when the user first joins voice, together with the media client.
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
 * The media client waits only three seconds to find out which protocol the server speaks. A machine that is busy
 * starting a game may need longer. With a single attempt, the server would then seem to be out of reach.
 */
const CONNECT_ATTEMPTS = 3
/** The time limit for all attempts together. With a silent server, the media client would need almost a minute. */
const CONNECT_MS = 30_000
/** The time limit for a reconnection. The media client would try for minutes, and the user could only wait. */
const RECONNECT_MS = 60_000

export type MediaRoom = ReturnType<typeof createMediaRoom>

/**
 * Creates the connection to one voice channel, and everything that lasts as long as this connection. After it is
 * closed, it never changes the session's state again, even if an operation was still running.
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
  // This event is also fired when the first connection fails. In this case, the join tells the user why.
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
