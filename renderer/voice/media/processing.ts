import { RoomEvent, type LocalAudioTrack } from 'livekit-client'
import { watch } from 'vue'
import { errorMessage } from '../error-text'
import {
  gateMode,
  gateThreshold,
  inputVolume,
  isPushToTalk,
  micConstraints,
  noiseSuppression,
  voiceKeyRevision,
  voiceProcessingConfig,
} from '../preferences/settings'
import type { VoiceProcessor } from '../processor'
import { loadVoiceProcessor } from '../processor/load'
import type { VoiceProcessingConfig } from '../processor/messages'
import { microphoneOf, rawTrackOf, type Link } from './link'

const UNPROCESSED: VoiceProcessingConfig = { denoise: false, gate: 'off', openDb: -50, gain: 1 }

export function processorOf(track: LocalAudioTrack): VoiceProcessor | undefined {
  const processor = track.getProcessor()
  return processor?.name === 'vsl-voice-processor' ? (processor as VoiceProcessor) : undefined
}

interface MicrophoneControls {
  close(): void
  closeIfDead(): void
}

/** Keeps the processor on the published microphone in step with the settings and the talk key. */
export function createProcessing(link: Link, microphone: MicrophoneControls) {
  const { room, state, isCurrent, trace, notice, warn } = link
  let processor: VoiceProcessor | undefined
  let chain = Promise.resolve()
  /** Raw tracks that are kept silent until the processor for push-to-talk is attached. */
  const held = new Set<MediaStreamTrack>()

  const publishedTrack = () => microphoneOf(room)?.audioTrack

  function storeProcessingConfig(): VoiceProcessingConfig | null {
    const config = voiceProcessingConfig()
    if (!config?.transmit) return config
    return {
      ...config,
      transmit: state.canPublish && !state.deafened && (state.micPending ?? state.micEnabled),
    }
  }

  function holdRawTrack() {
    const track = publishedTrack()
    const raw = track && isPushToTalk() && !processorOf(track) ? rawTrackOf(track) : undefined
    if (!raw) return
    raw.enabled = false
    held.add(raw)
  }

  function releaseHeldTracks() {
    for (const raw of held) raw.enabled = microphoneOf(room)?.isMuted === false
    held.clear()
    // If the mode has changed to push-to-talk while a processor was being removed, the raw track must be silent again.
    holdRawTrack()
  }

  async function createVoiceProcessor(): Promise<VoiceProcessor> {
    const { VoiceProcessor } = await loadVoiceProcessor()
    if (!isCurrent()) throw new Error('语音连接已变更')
    const config = storeProcessingConfig()
    if (!config) throw new Error('语音设置已变更，请重试')
    return (processor = new VoiceProcessor(config, {
      onLevel(level) {
        if (isCurrent() && gateMode.value !== 'off') state.gateLevel = level
      },
      onUnavailable(reason) {
        trace('processing.unavailable', { reason })
        if (!isCurrent()) return
        warn(
          isPushToTalk()
            ? 'AI 降噪暂时用不了，按键说话仍然生效'
            : 'AI 降噪和人声触发暂时用不了，声音会直接发出去',
          'processing',
        )
      },
    }))
  }

  /** Attaches the processor. Returns false if the microphone was closed because that failed, or if the room is gone. */
  async function attach(track: LocalAudioTrack): Promise<boolean> {
    notice.withdraw('processing')
    try {
      holdRawTrack()
      const created = await createVoiceProcessor()
      await track.setProcessor(created)
      if (!isCurrent()) return false
      const config = storeProcessingConfig() ?? UNPROCESSED
      created.setConfig(config)
      trace('processing.enabled', { denoise: config.denoise, gate: config.gate, gain: config.gain })
    } catch (error) {
      if (!isCurrent()) return false
      trace('processing.error', { error: errorMessage(error) })
      if (isPushToTalk()) {
        microphone.close()
        link.notify('按键说话没能开启，麦克风已关闭，请重试')
        return false
      }
      if (storeProcessingConfig()) warn('降噪和语音激活没能开启，声音会直接发出去', 'processing')
    }
    return true
  }

  async function applyBrowserSuppression(track: LocalAudioTrack) {
    const constraints = micConstraints()
    const { noiseSuppression } = constraints
    room.options.audioCaptureDefaults = { ...room.options.audioCaptureDefaults, noiseSuppression }
    const { noiseSuppression: actual, deviceId } = track.getSourceTrackSettings()
    if (actual === undefined || actual === noiseSuppression) return
    try {
      await track.restartTrack({ ...constraints, ...(deviceId && { deviceId: { exact: deviceId } }) })
    } catch (error) {
      if (isCurrent()) {
        link.notify(error)
        microphone.closeIfDead()
      }
      throw error
    }
  }

  async function run() {
    const track = publishedTrack()
    if (!isCurrent() || !track) return
    const config = storeProcessingConfig()
    const attached = processorOf(track)
    if (!config) {
      processor = undefined
      if (attached) await track.stopProcessor()
    } else if (attached) {
      processor = attached
      attached.setConfig(config)
    } else if (!(await attach(track))) return
    if (!isCurrent()) return
    releaseHeldTracks()
    if (gateMode.value === 'off') state.gateLevel = null
    await applyBrowserSuppression(track)
  }

  const applyVoiceProcessing = () =>
    (chain = chain.then(run).catch((error) => trace('processing.error', { error: errorMessage(error) })))

  // Runs synchronously: sending must stop as soon as the key is released or the microphone is muted.
  watch(
    [
      voiceKeyRevision,
      gateMode,
      () => state.canPublish,
      () => state.deafened,
      () => state.micPending,
      () => state.micEnabled,
    ],
    () => {
      if (!isPushToTalk()) return
      holdRawTrack()
      processor?.setConfig(storeProcessingConfig()!)
    },
    { flush: 'sync' },
  )
  watch([noiseSuppression, gateMode, gateThreshold, inputVolume], () => {
    if (state.status === 'connected') void applyVoiceProcessing()
  })
  link.on(RoomEvent.LocalTrackPublished, () => {
    holdRawTrack()
    void applyVoiceProcessing()
  })

  return { applyVoiceProcessing, createVoiceProcessor }
}
