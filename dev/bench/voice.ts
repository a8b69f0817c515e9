import type { VoiceProcessingConfig } from '../../renderer/voice/processor/messages'
import { hiss, level, rumble, startWorklet, vowel } from '../audio'
import { median } from './measure/median'

const RATE = 48_000
const BLOCK = 128
const SECONDS = 10
const ROUNDS = 5
const BLOCKS = (SECONDS * RATE) / BLOCK

const suppressionAndGate = { denoise: true, gate: 'auto' } as const

/** The processor's time and not the clock's, which other programs would stretch. */
function processorSeconds() {
  const { user, system } = process.cpuUsage()
  return (user + system) / 1e6
}

/** Of somebody who speaks every other second beside a fan. */
function percentOfRealTime(): number {
  const fan = rumble()
  const sound = Float32Array.from(
    { length: BLOCKS * BLOCK },
    (_, sample) => fan() + (Math.floor(sample / RATE) % 2) * vowel(sample),
  )
  const blocks = Array.from({ length: BLOCKS }, (_, at) => [[sound.subarray(at * BLOCK, (at + 1) * BLOCK)]])
  const outputs = [[new Float32Array(BLOCK)]]
  const { processor } = startWorklet(suppressionAndGate)

  function round() {
    const before = processorSeconds()
    for (const inputs of blocks) processor.process(inputs, outputs)
    return (100 * (processorSeconds() - before)) / SECONDS
  }
  // The first round also pays for compiling.
  round()
  return median(Array.from({ length: ROUNDS }, round))
}

type Sound = () => (sample: number) => number

/** In dB, after the two seconds in which the suppressor gets to know the sound. */
function lowering(config: Partial<VoiceProcessingConfig>, sound: Sound, loudness = 1): string {
  function settledLevel(used: typeof config) {
    const next = sound()
    const output = startWorklet(used).run(BLOCKS, (sample) => loudness * next(sample))
    return level(output.subarray(2 * RATE))
  }
  const decibels = settledLevel({}) - settledLevel(config)
  return decibels === Infinity ? 'silence' : `${decibels.toFixed(1)} dB`
}

/** Soft, middling and loud: what the suppressor makes of a noise depends on its level. */
function noiseLine(name: string, noise: Sound): string {
  const lowerings = (config: Partial<VoiceProcessingConfig>) =>
    [0.1, 1, 5].map((loudness) => lowering(config, noise, loudness)).join(', ')
  return `voice, ${name} at three levels, lowered by suppression: ${lowerings({ denoise: true })}; with the gate: ${lowerings(suppressionAndGate)}`
}

/** What the microphone's worklet costs the audio thread, and what it does to noise and to a voice. */
export async function bench(): Promise<string[]> {
  return [
    `voice, suppression and gate: ${percentOfRealTime().toFixed(1)} % of real time`,
    noiseLine('a fan', rumble),
    noiseLine('white noise', hiss),
    `voice, a held vowel, lowered by both: ${lowering(suppressionAndGate, () => vowel)}`,
  ]
}
