import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { root } from './root'
import { wav } from './wav'

/**
 * Makes the three sounds that warn of a membership's end: `npx tsx scripts/alarm-sounds.ts`. It needs the MP3 encoder
 * `lame` on this machine.
 */

const RATE = 44_100

interface Tune {
  /** When each note is struck, in seconds, and its pitch in hertz. */
  notes: [at: number, pitch: number][]
  /** How long a note sounds, in seconds. */
  ring: number
  /** The loudness of the overtones. With more of them, the sound is easier to hear during a game. */
  bite: number
  loudness: number
}

/** A soft reminder, a firmer one that repeats its notes, and an urgent alarm. */
const tunes: Record<string, Tune> = {
  warning_10_vip: {
    notes: [
      [0, 659],
      [0.2, 880],
    ],
    ring: 1.1,
    bite: 0.15,
    loudness: 0.32,
  },
  warning_5_vip: {
    notes: [
      [0, 659],
      [0.15, 880],
      [0.3, 1109],
      [0.75, 880],
      [0.9, 1109],
    ],
    ring: 0.8,
    bite: 0.35,
    loudness: 0.34,
  },
  warning_end_vip: {
    notes: [0, 0.55, 1.1].flatMap((start): Tune['notes'] => [
      [start, 1175],
      [start + 0.12, 880],
      [start + 0.24, 1175],
    ]),
    ring: 0.5,
    bite: 0.6,
    loudness: 0.36,
  },
}

/** Returns the sound of a metal bar, `time` seconds after it was struck. Its overtones fade first. */
function bar(pitch: number, time: number, { ring, bite }: Tune): number {
  if (time < 0 || time > ring) return 0
  const attack = Math.min(1, time / 0.004)
  const left = 1 - time / ring
  const phase = 2 * Math.PI * pitch * time
  return (
    attack * (left ** 3 * Math.sin(phase) + bite * left ** 8 * (Math.sin(2 * phase) + Math.sin(4 * phase)))
  )
}

for (const [name, tune] of Object.entries(tunes)) {
  const seconds = Math.max(...tune.notes.map(([at]) => at)) + tune.ring
  const sound = wav(RATE, seconds, (time) => {
    const sum = tune.notes.reduce((total, [at, pitch]) => total + bar(pitch, time - at, tune), 0)
    // Where notes overlap, their sum may be too loud. `tanh` rounds these peaks off.
    return Math.tanh(tune.loudness * sum)
  })
  const file = path.join(root, 'renderer/clubs/alarm', `${name}.mp3`)
  const { error, status } = spawnSync('lame', ['--quiet', '-m', 'm', '-b', '48', '-', file], { input: sound })
  if (error || status !== 0) throw error ?? new Error(`lame failed on ${name}`)
}
