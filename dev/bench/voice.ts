import type { VoiceProcessingConfig } from '../../renderer/voice/processor/messages'
import { hiss, level, rumble, startWorklet, vowel } from '../audio'
import { median } from './measure/median'

const RATE = 48_000
const BLOCK = 128
const SECONDS = 10
const ROUNDS = 5
const BLOCKS = (SECONDS * RATE) / BLOCK

const suppressionAndGate = { denoise: true, gate: 'auto' } as const

/** Processor time is measured because other programs hardly change it, unlike the time on the clock. */
function processorSeconds() {
  const { user, system } = process.cpuUsage()
  return (user + system) / 1e6
}

/** The worklet's processor time in percent of the sound's length. Somebody speaks every other second beside a fan. */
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
  // The first round isn't counted, because it includes the compilation of the code.
  round()
  return median(Array.from({ length: ROUNDS }, round))
}

type Sound = () => (sample: number) => number

/** By how many dB the sound is lowered. Skips the first two seconds, in which the suppressor adapts to the sound. */
function lowering(config: Partial<VoiceProcessingConfig>, sound: Sound, loudness = 1): string {
  function settledLevel(used: typeof config) {
    const next = sound()
    const output = startWorklet(used).run(BLOCKS, (sample) => loudness * next(sample))
    return level(output.subarray(2 * RATE))
  }
  const decibels = settledLevel({}) - settledLevel(config)
  return decibels === Infinity ? 'silence' : `${decibels.toFixed(1)} dB`
}

/** Measures a noise at three levels (soft, medium and loud), because the suppressor's effect depends on the level. */
function noiseLine(name: string, noise: Sound): string {
  const lowerings = (config: Partial<VoiceProcessingConfig>) =>
    [0.1, 1, 5].map((loudness) => lowering(config, noise, loudness)).join(', ')
  return `voice, ${name} at three levels, lowered by suppression: ${lowerings({ denoise: true })}; with the gate: ${lowerings(suppressionAndGate)}`
}

/** Measures what the microphone's worklet costs the audio thread, and how much it lowers noise and a voice. */
export async function bench(): Promise<string[]> {
  return [
    `voice, suppression and gate: ${percentOfRealTime().toFixed(1)} % of real time`,
    noiseLine('a fan', rumble),
    noiseLine('white noise', hiss),
    `voice, a held vowel, lowered by both: ${lowering(suppressionAndGate, () => vowel)}`,
  ]
}
