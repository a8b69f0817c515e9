// Takes the place of the audio thread: runs the microphone's worklet block by block, on generated sounds.
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type {
  FromWorklet,
  ToWorklet,
  VoiceProcessingConfig,
  VoiceWorkletOptions,
} from '../../renderer/voice/processor/messages'

const rnnoise = new Uint8Array(
  readFileSync(createRequire(import.meta.url).resolve('@jitsi/rnnoise-wasm/dist/rnnoise.wasm')),
)
const plain: VoiceProcessingConfig = { denoise: false, gate: 'off', openDb: -50, gain: 1 }

class Base {
  posted: FromWorklet[] = []
  port = {
    postMessage: (message: FromWorklet) => this.posted.push(message),
    onmessage(_event: { data: ToWorklet }) {},
  }
  declare process: (inputs: Float32Array[][], outputs: Float32Array[][]) => boolean
}
let Processor: new (options: { processorOptions: VoiceWorkletOptions }) => Base

Object.assign(globalThis, {
  AudioWorkletProcessor: Base,
  registerProcessor: (_name: string, registered: typeof Processor) => (Processor = registered),
})
await import('../../renderer/voice/processor/worklet')

export function startWorklet(
  config: Partial<VoiceProcessingConfig>,
  { wasm = rnnoise as typeof rnnoise | null, rate = 48_000 } = {},
) {
  Object.assign(globalThis, { sampleRate: rate })
  const processor = new Processor({ processorOptions: { wasm, config: { ...plain, ...config } } })
  let position = 0
  return {
    processor,
    configure: (next: Partial<VoiceProcessingConfig>) =>
      processor.port.onmessage({ data: { type: 'config', config: { ...plain, ...next } } }),
    /** Sends this many blocks of the sound through the worklet and returns its output. */
    run(blocks: number, sound: (sample: number) => number) {
      const output = new Float32Array(blocks * 128)
      for (let at = 0; at < output.length; at += 128) {
        const input = Float32Array.from({ length: 128 }, () => sound(position++))
        processor.process([[input]], [[output.subarray(at, at + 128)]])
      }
      return output
    },
  }
}

/** The mean level of the samples in dB. 0 is full scale, so it is negative. */
export const level = (samples: Float32Array) =>
  10 * Math.log10(samples.reduce((sum, x) => sum + x * x, 0) / samples.length)

/** White noise, the same at every run. */
export function hiss() {
  let seed = 1
  return () => 0.02 * ((seed = (seed * 16_807) % 2_147_483_647) / 2 ** 30 - 1)
}

/** The low noise of a fan. */
export function rumble() {
  const white = hiss()
  let low = 0
  return () => (low = 0.9 * low + white())
}

/** The vowel "ah" with a wandering pitch. */
export function vowel(sample: number) {
  const time = sample / 48_000
  const phase = 2 * Math.PI * 140 * time + 6 * Math.sin(2 * Math.PI * 3 * time)
  const formant = (pitch: number, at: number) => 1 / (1 + ((pitch - at) / 120) ** 2)
  let sum = 0
  for (let n = 1; n <= 24; n++)
    sum += Math.sin(n * phase) * (0.5 / n + formant(140 * n, 700) + 0.5 * formant(140 * n, 1200))
  return 0.08 * sum
}
