// @vitest-environment node
import { expect, test } from 'vitest'
import { level, rumble, startWorklet, vowel } from '../../../dev/audio'

const steady = (db: number) => () => 10 ** (db / 20)
const sounding = (samples: Float32Array) => samples.filter((x) => x !== 0).length

test('channels are mixed and scaled; without a gate nothing is reported, and after its end it stops', () => {
  const { processor, run } = startWorklet({ gain: 0.5 })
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
  const { run, configure, processor } = startWorklet({ transmit: false })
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
  const { run, configure } = startWorklet({ denoise: true, transmit: false })
  run(100, vowel)
  configure({ denoise: true, transmit: true })
  const silentPerBlock = Array.from({ length: 16 }, () => 128 - sounding(run(1, vowel)))
  expect(silentPerBlock).toEqual([128, 128, 128, 0, 0, 0, 32, 0, 0, 0, 32, 0, 0, 0, 0, 0])
})

test('the level gate opens at its threshold, stays open 6 dB below, holds and fades', () => {
  const { run, configure, processor } = startWorklet({ gate: 'manual' })
  expect(sounding(run(100, steady(-51)))).toBe(0)
  expect(level(run(100, steady(-48)).slice(-128))).toBeCloseTo(-48)
  configure({ gate: 'manual', openDb: -49 })
  expect(sounding(run(300, steady(-54)))).toBe(300 * 128)
  // The gate holds for 200 ms and fades for 150 ms, after the smoothed power has fallen.
  expect(sounding(run(200, steady(-70))) / 48).toBeCloseTo(352.5, 0)
  expect(processor.posted).toHaveLength(Math.floor(700 / 19))
})

test('suppression lowers steady noise by 15 dB and leaves a voice', () => {
  const lowered = (sound: () => (sample: number) => number) =>
    level(startWorklet({}).run(750, sound()).slice(-24_000)) -
    level(startWorklet({ denoise: true }).run(750, sound()).slice(-24_000))
  expect(lowered(rumble)).toBeGreaterThan(15)
  expect(lowered(() => vowel)).toBeLessThan(3)
})

test('the voice gate keeps noise out and lets a voice through untouched, one frame late', () => {
  const { run } = startWorklet({ gate: 'auto' })
  expect(sounding(run(750, rumble()).slice(-24_000))).toBe(0)
  expect(run(300, vowel).at(-1)).toBeCloseTo(vowel(1050 * 128 - 1 - 480), 6)
})

test.each([
  [{ wasm: null }, '没有拿到 RNNoise 模块'],
  [{ rate: 44_100 }, '采样率是 44100，RNNoise 只支持 48000'],
  [{ wasm: new Uint8Array(8) }, expect.stringContaining('WebAssembly')],
])(
  'without RNNoise the sound passes, and the page is told once when it asks for it: %#',
  (options, reason) => {
    const { run, configure, processor } = startWorklet({}, options)
    expect(processor.posted).toEqual([])
    configure({ gate: 'auto' })
    configure({ gate: 'auto', denoise: true })
    expect(sounding(run(20, steady(-60)))).toBe(20 * 128)
    expect(processor.posted).toEqual([{ type: 'unavailable', reason }])
  },
)
