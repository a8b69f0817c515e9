import { beforeEach, expect, test, vi } from 'vitest'
import { startMicTest, VoiceProcessor } from './index'

const config = { denoise: true, gate: 'off', openDb: -50, gain: 1 } as const
const events = { onLevel: vi.fn(), onUnavailable: vi.fn() }
const [addModule, close, stopCapture, postMessage] = [vi.fn(), vi.fn(async () => {}), vi.fn(), vi.fn()]
const wired = { connect() {}, disconnect() {} }
const streamOf = (track: object) => ({ getTracks: () => [track], getAudioTracks: () => [track] })
let node: { port: { onmessage?: (event: object) => void }; wasm: Uint8Array }

beforeEach(() => {
  vi.resetAllMocks()
  vi.stubGlobal('MediaStream', class {})
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => streamOf({ stop: stopCapture }) } })
  vi.stubGlobal('AudioContext', function () {
    const createMediaStreamDestination = () => ({ stream: streamOf({ stop() {} }) })
    return {
      audioWorklet: { addModule },
      close,
      addEventListener() {},
      createMediaStreamSource: () => wired,
      createMediaStreamDestination,
    }
  })
  vi.stubGlobal('AudioWorkletNode', function (_context: object, _name: string, { processorOptions }: any) {
    return (node = { ...wired, port: { postMessage }, ...processorOptions })
  })
})

test('a microphone test reports levels, and ends with silence and without a capture', async () => {
  const running = await startMicTest({}, config, events)
  expect(WebAssembly.validate(node.wasm as BufferSource)).toBe(true)
  node.port.onmessage!({ data: { type: 'level', db: -20, open: true } })
  await running.stop()
  expect(events.onLevel.mock.calls.flat()).toEqual([
    { db: -20, open: true },
    { db: -100, open: false },
  ])
  expect([stopCapture.mock.calls.length, close.mock.calls.length, node.port.onmessage]).toEqual([1, 1, null])
})

test('a test whose worklet does not load lets go of microphone and context', async () => {
  addModule.mockRejectedValue(new Error('blocked'))
  await expect(startMicTest({}, config, events)).rejects.toThrow('blocked')
  expect([stopCapture.mock.calls.length, close.mock.calls.length]).toEqual([1, 1])
})

test('a key let go while the processor starts is not missed', async () => {
  const processor = new VoiceProcessor({ ...config, transmit: true }, events)
  const started = processor.init({ track: {} as MediaStreamTrack })
  processor.setConfig({ ...config, transmit: false })
  await started
  expect(postMessage.mock.calls).toEqual([[{ type: 'config', config: { ...config, transmit: false } }]])
})
