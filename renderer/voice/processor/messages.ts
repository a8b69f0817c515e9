export interface VoiceProcessingConfig {
  /** Whether RNNoise removes noise from the sound. */
  denoise: boolean
  /** `auto` opens when it detects a voice, `manual` when the sound is loud enough. */
  gate: 'off' | 'auto' | 'manual'
  openDb: number
  /** 0 to 1. */
  gain: number
  /** Only in push-to-talk: whether the key allows sending. */
  transmit?: boolean
}

export interface VoiceLevel {
  db: number
  open: boolean
}

export interface VoiceWorkletOptions {
  wasm: Uint8Array<ArrayBuffer> | null
  config: VoiceProcessingConfig
}

export type ToWorklet = { type: 'config'; config: VoiceProcessingConfig } | { type: 'destroy' }
export type FromWorklet = ({ type: 'level' } & VoiceLevel) | { type: 'unavailable'; reason: string }
