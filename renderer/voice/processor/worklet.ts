// This script runs on the audio thread. It imports only types, and allocates no memory while it processes a block.
import type {
  FromWorklet,
  ToWorklet,
  VoiceLevel,
  VoiceProcessingConfig,
  VoiceWorkletOptions,
} from './messages'

declare const sampleRate: number
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(name: string, processor: unknown): void

const BLOCK = 128
const FRAME = 480
const RING = 8 * FRAME
const TRANSMIT_SECONDS = 0.3
const REPORT_MS = 50
const SMOOTHING_SECONDS = 0.01
const FLOOR_DB = -100
const RNNOISE_RATE = 48_000
/** RNNoise works on floats in the range of 16-bit samples. */
const RNNOISE_SCALE = 32_768
const WASM_PAGE = 65_536

const toDb = (power: number) => Math.max(FLOOR_DB, 10 * Math.log10(power))
const toPower = (db: number) => 10 ** (db / 10)
const clamp = (sample: number) => Math.max(-1, Math.min(1, sample))

interface Rnnoise {
  /** Returns the probability that the frame contains a voice. */
  process(input: Float32Array, output: Float32Array): number
  destroy(): void
}

/** The module's build shortens the names of its imports and exports to letters. */
interface RnnoiseExports {
  c: WebAssembly.Memory
  d(): void
  f(model: number): number
  g(bytes: number): number
  h(state: number): void
  i(pointer: number): void
  j(state: number, output: number, input: number): number
}

function rnnoiseModule(bytes: BufferSource): Rnnoise {
  let memory: WebAssembly.Memory | undefined

  function growHeap(size: number): number {
    if (!memory) return 0
    try {
      memory.grow(Math.max(0, Math.ceil(((size >>> 0) - memory.buffer.byteLength) / WASM_PAGE)))
      return 1
    } catch {
      return 0
    }
  }

  let heapBytes = new Uint8Array()
  let heap = new Float32Array()
  /** Creates new views of the memory, because the old ones are detached when the memory grows. */
  function refreshViews() {
    if (!memory || heap.buffer === memory.buffer) return
    heapBytes = new Uint8Array(memory.buffer)
    heap = new Float32Array(memory.buffer)
  }

  function copy(to: number, from: number, length: number) {
    refreshViews()
    heapBytes.copyWithin(to, from, from + length)
  }

  const { exports } = new WebAssembly.Instance(new WebAssembly.Module(bytes), { a: { a: growHeap, b: copy } })
  const wasm = exports as unknown as RnnoiseExports
  const { d: initialise, f: create, g: malloc, h: destroyState, i: free, j: processFrame } = wasm
  memory = wasm.c
  initialise()
  const state = create(0)
  const inputPointer = malloc(FRAME * 4)
  const outputPointer = malloc(FRAME * 4)
  if (!state || !inputPointer || !outputPointer) throw new Error('RNNoise 初始化失败')
  const inputAt = inputPointer / 4
  const outputAt = outputPointer / 4
  let destroyed = false

  return {
    process(input, output) {
      if (destroyed) throw new Error('RNNoise 已销毁')
      refreshViews()
      for (let i = 0; i < FRAME; i++) heap[inputAt + i] = input[i]! * RNNOISE_SCALE
      const probability = processFrame(state, outputPointer, inputPointer)
      refreshViews()
      for (let i = 0; i < FRAME; i++) output[i] = heap[outputAt + i]! / RNNOISE_SCALE
      return probability
    },
    destroy() {
      if (destroyed) return
      destroyed = true
      free(inputPointer)
      free(outputPointer)
      destroyState(state)
    },
  }
}

/** Buffers samples between frames and blocks. A full buffer drops its oldest samples, an empty one returns silence. */
class SampleFifo {
  private readonly ring = new Float32Array(RING)
  private read = 0
  private size = 0

  push(samples: Float32Array) {
    for (let i = 0; i < samples.length; i++) {
      this.ring[(this.read + this.size) % RING] = samples[i]!
      if (this.size < RING) this.size++
      else this.read = (this.read + 1) % RING
    }
  }

  readInto(block: Float32Array) {
    const count = Math.min(block.length, this.size)
    for (let i = 0; i < count; i++) block[i] = this.ring[(this.read + i) % RING]!
    block.fill(0, count)
    this.read = (this.read + count) % RING
    this.size -= count
  }

  clear() {
    this.read = 0
    this.size = 0
  }
}

interface GatePreset {
  detector: 'level' | 'vad'
  openDb: number
  closeDb: number
  openVad: number
  closeVad: number
  /** The number of latest frames that are considered. At least `votes` of them must contain a voice. */
  window: number
  votes: number
  attackMs: number
  holdMs: number
  releaseMs: number
}

const levelGatePreset = (threshold: number): GatePreset => ({
  detector: 'level',
  openDb: threshold,
  closeDb: threshold - 6,
  openVad: 1,
  closeVad: 1,
  window: 1,
  votes: 1,
  attackMs: 25,
  holdMs: 200,
  releaseMs: 150,
})

const voiceGatePreset: GatePreset = {
  detector: 'vad',
  openDb: 0,
  closeDb: 0,
  openVad: 0.9,
  closeVad: 0.5,
  window: 4,
  votes: 3,
  attackMs: 10,
  holdMs: 300,
  releaseMs: 150,
}

class VoiceGate {
  private readonly detectAlpha: number
  private power = 0
  private peakPower = 0
  private gain = 0
  private open = false
  private holdLeft = 0
  private detector: GatePreset['detector'] = 'level'
  private openPower = 0
  private closePower = 0
  private openVad = 1
  private closeVad = 1
  private vadVotes = 1
  private recentVad = new Float64Array()
  private vadPosition = 0
  private attackStep = 1
  private releaseStep = 1
  private holdSamples = 0

  constructor(
    private readonly sampleRate: number,
    preset: GatePreset,
  ) {
    this.detectAlpha = 1 - Math.exp(-1 / (SMOOTHING_SECONDS * sampleRate))
    this.setParams(preset)
  }

  setParams(preset: GatePreset) {
    const samplesIn = (ms: number) => (ms / 1000) * this.sampleRate
    const window = Math.max(1, preset.window)
    if (this.recentVad.length !== window) {
      this.recentVad = new Float64Array(window)
      this.vadPosition = 0
    }
    this.detector = preset.detector
    this.openVad = preset.openVad
    this.closeVad = Math.min(preset.closeVad, preset.openVad)
    this.vadVotes = Math.max(1, Math.min(window, preset.votes))
    this.openPower = toPower(preset.openDb)
    this.closePower = toPower(Math.min(preset.closeDb, preset.openDb))
    this.attackStep = 1 / Math.max(1, samplesIn(preset.attackMs))
    this.releaseStep = 1 / Math.max(1, samplesIn(preset.releaseMs))
    this.holdSamples = Math.round(samplesIn(preset.holdMs))
  }

  private vote(probability: number): boolean {
    const { recentVad } = this
    recentVad[this.vadPosition] = probability
    this.vadPosition = (this.vadPosition + 1) % recentVad.length
    let votes = 0
    for (let i = 0; i < recentVad.length; i++) if (recentVad[i]! >= this.openVad) votes++
    return votes >= this.vadVotes
  }

  process(samples: Float32Array, probability = 0) {
    const byVoice = this.detector === 'vad'
    const isVoice = byVoice && this.vote(probability)
    for (let i = 0; i < samples.length; i++) {
      const sample = samples[i]!
      this.power += this.detectAlpha * (sample * sample - this.power)
      if (this.power > this.peakPower) this.peakPower = this.power
      if (byVoice ? isVoice : this.power >= this.openPower) {
        this.open = true
        this.holdLeft = this.holdSamples
      } else if (this.open) {
        if (byVoice ? probability >= this.closeVad : this.power >= this.closePower)
          this.holdLeft = this.holdSamples
        else if (--this.holdLeft <= 0) this.open = false
      }
      this.gain = this.open
        ? Math.min(1, this.gain + this.attackStep)
        : Math.max(0, this.gain - this.releaseStep)
      samples[i] = sample * this.gain
    }
  }

  takeLevel(): VoiceLevel {
    const db = toDb(this.peakPower)
    this.peakPower = 0
    return { db, open: this.open }
  }
}

/** Gain, noise suppression, gate and the push-to-talk window, in that order. */
class VoicePipeline {
  /** True if RNNoise was needed but couldn't be loaded. It isn't loaded again. */
  unavailable = false
  private rnnoise: Rnnoise | null = null
  private config: VoiceProcessingConfig = { denoise: false, gate: 'off', openDb: -50, gain: 1 }
  private gate: VoiceGate | null = null
  private framed = false
  private transmitSamples = 0
  private talkPower = 0
  private readonly frameIn = new Float32Array(FRAME)
  private readonly frameOut = new Float32Array(FRAME)
  private frameFill = 0
  private readonly fifo = new SampleFifo()

  constructor(
    private readonly sampleRate: number,
    private readonly loadRnnoise: () => Rnnoise | null,
  ) {}

  private dropBuffered() {
    this.frameFill = 0
    this.fifo.clear()
  }

  setConfig(config: VoiceProcessingConfig) {
    const previous = this.config
    if (config.transmit !== previous.transmit) {
      // Sound from before the key was pressed must not be sent afterwards.
      this.dropBuffered()
      this.talkPower = 0
    }
    this.config = config
    this.transmitSamples = config.transmit ? Math.round(this.sampleRate * TRANSMIT_SECONDS) : 0

    const needsRnnoise = config.denoise || config.gate === 'auto'
    if (needsRnnoise && !this.rnnoise && !this.unavailable) {
      this.rnnoise = this.loadRnnoise()
      this.unavailable = !this.rnnoise
    }
    const framed = needsRnnoise && this.rnnoise !== null
    if (framed !== this.framed) {
      this.framed = framed
      this.dropBuffered()
      // The buffer starts with one silent frame, so that it is never empty when a block is read.
      if (framed) this.fifo.push(this.frameOut.fill(0))
    }

    const mode = config.gate === 'auto' && !framed ? 'off' : config.gate
    if (mode === 'off') return void (this.gate = null)
    const preset = mode === 'auto' ? voiceGatePreset : levelGatePreset(config.openDb)
    if (this.gate && previous.gate === mode) this.gate.setParams(preset)
    else this.gate = new VoiceGate(this.sampleRate, preset)
  }

  process(input: Float32Array, output: Float32Array) {
    if (this.framed && this.rnnoise) this.processFramed(this.rnnoise, input, output)
    else this.processDirect(input, output)
    if (this.config.transmit !== undefined) this.applyTransmitWindow(output)
  }

  private processDirect(input: Float32Array, output: Float32Array) {
    const { gain } = this.config
    if (gain === 1) output.set(input)
    else for (let i = 0; i < input.length; i++) output[i] = clamp(input[i]! * gain)
    this.gate?.process(output)
  }

  private processFramed(rnnoise: Rnnoise, input: Float32Array, output: Float32Array) {
    const { gain, denoise } = this.config
    for (let i = 0; i < input.length; i++) {
      this.frameIn[this.frameFill++] = clamp(input[i]! * gain)
      if (this.frameFill < FRAME) continue
      this.frameFill = 0
      const probability = rnnoise.process(this.frameIn, this.frameOut)
      const frame = denoise ? this.frameOut : this.frameIn
      this.gate?.process(frame, probability)
      this.fifo.push(frame)
    }
    this.fifo.readInto(output)
  }

  /** Silences the block when the time for sending is over. If the page hangs with the key down, sending ends, too. */
  private applyTransmitWindow(block: Float32Array) {
    for (let i = 0; i < block.length; i++) this.talkPower = Math.max(this.talkPower, block[i]! * block[i]!)
    block.fill(0, this.transmitSamples)
    this.transmitSamples = Math.max(0, this.transmitSamples - block.length)
  }

  takeLevel(): VoiceLevel | undefined {
    if (this.config.transmit === undefined) return this.gate?.takeLevel()
    const db = toDb(this.talkPower)
    this.talkPower = 0
    return { db, open: this.transmitSamples > 0 }
  }

  destroy() {
    this.rnnoise?.destroy()
    this.rnnoise = null
  }
}

function mixToMono(channels: Float32Array[] | undefined, mono: Float32Array) {
  if (!channels?.length) return void mono.fill(0)
  for (let i = 0; i < mono.length; i++) {
    let sum = 0
    for (let channel = 0; channel < channels.length; channel++) sum += channels[channel]![i] ?? 0
    mono[i] = sum / channels.length
  }
}

class VoiceWorkletProcessor extends AudioWorkletProcessor {
  private readonly pipeline: VoicePipeline
  private readonly mono = new Float32Array(BLOCK)
  private sinceReport = 0
  private reason = ''
  private reportedUnavailable = false
  private destroyed = false

  constructor({ processorOptions: { wasm, config } }: { processorOptions: VoiceWorkletOptions }) {
    super()
    this.pipeline = new VoicePipeline(sampleRate, () => this.loadRnnoise(wasm))
    this.configure(config)
    this.port.onmessage = ({ data }: MessageEvent<ToWorklet>) => {
      if (data.type === 'config') this.configure(data.config)
      else this.destroy()
    }
  }

  private post(message: FromWorklet) {
    this.port.postMessage(message)
  }

  private loadRnnoise(wasm: BufferSource | null): Rnnoise | null {
    try {
      if (!wasm) throw new Error('没有拿到 RNNoise 模块')
      if (sampleRate !== RNNOISE_RATE)
        throw new Error(`采样率是 ${sampleRate}，RNNoise 只支持 ${RNNOISE_RATE}`)
      return rnnoiseModule(wasm)
    } catch (error) {
      this.reason = error instanceof Error ? error.message : String(error)
      return null
    }
  }

  private configure(config: VoiceProcessingConfig) {
    this.pipeline.setConfig(config)
    if (!this.pipeline.unavailable || this.reportedUnavailable) return
    this.reportedUnavailable = true
    this.post({ type: 'unavailable', reason: this.reason || 'RNNoise 不可用' })
  }

  private destroy() {
    this.destroyed = true
    this.pipeline.destroy()
    this.port.onmessage = null
  }

  process(inputs: Float32Array[][], outputs: Float32Array[][]): boolean {
    if (this.destroyed) return false
    const output = outputs[0]?.[0]
    if (!output) return true
    const mono = output.length === BLOCK ? this.mono : new Float32Array(output.length)
    mixToMono(inputs[0], mono)
    this.pipeline.process(mono, output)

    this.sinceReport += output.length
    if (this.sinceReport >= (sampleRate * REPORT_MS) / 1000) {
      this.sinceReport = 0
      const level = this.pipeline.takeLevel()
      if (level) this.post({ type: 'level', ...level })
    }
    return true
  }
}

registerProcessor('vsl-voice-processor', VoiceWorkletProcessor)
