import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { root } from './root'
import { wav } from './wav'

/** Makes the sounds for members who join, leave or change a team: `npx tsx scripts/team-sounds.ts`. */

const RATE = 22_050
const NOTE_SECONDS = 0.09
const RING_SECONDS = 0.3

/** The pitches in hertz. They rise when a member joins, fall when one leaves, and leap when one is moved. */
const melodies = {
  team_member_joined: [587, 880],
  team_member_left: [698, 466],
  team_moved: [523, 784, 1047],
}

/** Returns the sound of a soft bell, `time` seconds after it was struck. */
function bell(pitch: number, time: number): number {
  if (time < 0 || time > RING_SECONDS) return 0
  const envelope = Math.min(1, time / 0.006) * (1 - time / RING_SECONDS) ** 3
  const phase = 2 * Math.PI * pitch * time
  return 0.3 * envelope * (Math.sin(phase) + 0.2 * Math.sin(2 * phase))
}

for (const [name, pitches] of Object.entries(melodies)) {
  const seconds = (pitches.length - 1) * NOTE_SECONDS + RING_SECONDS
  const sound = wav(RATE, seconds, (time) =>
    pitches.reduce((sum, pitch, index) => sum + bell(pitch, time - index * NOTE_SECONDS), 0),
  )
  writeFileSync(path.join(root, 'renderer/voice/teams', `${name}.wav`), sound)
}
