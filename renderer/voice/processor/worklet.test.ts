// @vitest-environment node
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { beforeAll, expect, test, vi } from 'vitest'
import type { FromWorklet, ToWorklet, VoiceProcessingConfig, VoiceWorkletOptions } from './messages'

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

beforeAll(async () => {
  vi.stubGlobal('AudioWorkletProcessor', Base)
  vi.stubGlobal(
    'registerProcessor',
    (_name: string, registered: typeof Processor) => (Processor = registered),
  )
  await import('./worklet')
})

function start(
  config: Partial<VoiceProcessingConfig>,
  { wasm = rnnoise as typeof rnnoise | null, rate = 48_000 } = {},
) {
  vi.stubGlobal('sampleRate', rate)
  const processor = new Processor({ processorOptions: { wasm, config: { ...plain, ...config } } })
  let position = 0
  return {
    processor,
    configure: (next: Partial<VoiceProcessingConfig>) =>
      processor.port.onmessage({ data: { type: 'config', config: { ...plain, ...next } } }),
    /** What comes out of so many blocks of the sound. */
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

const steady = (db: number) => () => 10 ** (db / 20)
const level = (samples: Float32Array) =>
  10 * Math.log10(samples.reduce((sum, x) => sum + x * x, 0) / samples.length)
const sounding = (samples: Float32Array) => samples.filter((x) => x !== 0).length

/** A fan's rumble, the same at every run. */
function noise() {
  let [seed, low] = [1, 0]
  return () => (low = 0.9 * low + 0.02 * ((seed = (seed * 16_807) % 2_147_483_647) / 2 ** 30 - 1))
}

/** An "ah" with a wandering pitch. */
function vowel(sample: number) {
  const time = sample / 48_000
  const phase = 2 * Math.PI * 140 * time + 6 * Math.sin(2 * Math.PI * 3 * time)
  const formant = (pitch: number, at: number) => 1 / (1 + ((pitch - at) / 120) ** 2)
  let sum = 0
  for (let n = 1; n <= 24; n++)
    sum += Math.sin(n * phase) * (0.5 / n + formant(140 * n, 700) + 0.5 * formant(140 * n, 1200))
  return 0.08 * sum
}

test('channels are mixed and scaled; without a gate nothing is reported, and after its end it stops', () => {
  const { processor, run } = start({ gain: 0.5 })
  const output = new Float32Array(128)
  processor.process([[new Float32Array(128).fill(1), new Float32Array(128).fill(0.5)]], [[output]])
  expect(new Set(output)).toEqual(new Set([0.375]))
  processor.process([[]], [[output]])
  expect(sounding(output)).toBe(0)
  run(40, steady(-6))
  expect(processor.posted).toEqual([])
  processor.port.onmessage({ data: { type: 'destroy' } })
  expect(processor.process([[]], [[output]])).toBe(false)
})

test('the talk window ends inside a block, 0.3 s after the last word from the page', () => {
  const { run, configure, processor } = start({ transmit: false })
  expect(sounding(run(19, steady(-20)))).toBe(0)
  expect(processor.posted).toEqual([{ type: 'level', db: expect.closeTo(-20), open: false }])
  configure({ transmit: true })
  expect(sounding(run(100, steady(-20)))).toBe(12_800)
  expect(processor.posted.at(-1)).toMatchObject({ open: true })
  configure({ transmit: true })
  expect(sounding(run(150, steady(-20)))).toBe(14_400)
  expect(processor.posted.at(-1)).toMatchObject({ open: false })
})

test('what was said before the key went down is not sent after it', () => {
  const { run, configure } = start({ denoise: true, transmit: false })
  run(100, vowel)
  configure({ denoise: true, transmit: true })
  const silentPerBlock = Array.from({ length: 16 }, () => 128 - sounding(run(1, vowel)))
  expect(silentPerBlock).toEqual([128, 128, 128, 0, 0, 0, 32, 0, 0, 0, 32, 0, 0, 0, 0, 0])
})

test('the level gate opens at its threshold, stays open 6 dB below, holds and fades', () => {
  const { run, configure, processor } = start({ gate: 'manual' })
  expect(sounding(run(100, steady(-51)))).toBe(0)
  expect(level(run(100, steady(-48)).slice(-128))).toBeCloseTo(-48)
  configure({ gate: 'manual', openDb: -49 })
  expect(sounding(run(300, steady(-54)))).toBe(300 * 128)
  // 200 ms of hold and 150 of release, once the smoothed power has fallen.
  expect(sounding(run(200, steady(-70))) / 48).toBeCloseTo(352.5, 0)
  expect(processor.posted).toHaveLength(Math.floor(700 / 19))
})

test('suppression lowers steady noise by 15 dB and leaves a voice', () => {
  const lowered = (sound: () => (sample: number) => number) =>
    level(start({}).run(750, sound()).slice(-24_000)) -
    level(start({ denoise: true }).run(750, sound()).slice(-24_000))
  expect(lowered(noise)).toBeGreaterThan(15)
  expect(lowered(() => vowel)).toBeLessThan(3)
})

test('the voice gate keeps noise out and lets a voice through untouched, one frame late', () => {
  const { run } = start({ gate: 'auto' })
  expect(sounding(run(750, noise()).slice(-24_000))).toBe(0)
  expect(run(300, vowel).at(-1)).toBeCloseTo(vowel(1050 * 128 - 1 - 480), 6)
})

test.each([
  [{ wasm: null }, '没有拿到 RNNoise 模块'],
  [{ rate: 44_100 }, '采样率是 44100，RNNoise 只支持 48000'],
  [{ wasm: new Uint8Array(8) }, expect.stringContaining('WebAssembly')],
])(
  'without RNNoise the sound passes, and the page is told once when it asks for it: %#',
  (options, reason) => {
    const { run, configure, processor } = start({}, options)
    expect(processor.posted).toEqual([])
    configure({ gate: 'auto' })
    configure({ gate: 'auto', denoise: true })
    expect(sounding(run(20, steady(-60)))).toBe(20 * 128)
    expect(processor.posted).toEqual([{ type: 'unavailable', reason }])
  },
)
