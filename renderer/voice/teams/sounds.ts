import { ref, watch } from 'vue'
import { storedRef } from '../../core/stored'
import type { TeamSound } from './sound-rule'
import joined from './team_member_joined.wav?no-inline'
import left from './team_member_left.wav?no-inline'
import moved from './team_moved.wav?no-inline'

const VOLUME = 0.8
const files: Record<TeamSound, string> = { left, joined, moved }

export const teamSoundsEnabled = storedRef('vostrala.room.teamSounds', (text) => text !== '0')
export const teamSoundPreviewing = ref(false)

let queue: TeamSound[] = []
let playing: HTMLAudioElement | null = null

function playNext() {
  const sound = queue.shift()
  if (!sound) {
    playing = null
    teamSoundPreviewing.value = false
    return
  }
  const audio = (playing = new Audio(files[sound]))
  // A broken file causes both an `error` event and a failed `play`, but only one sound may be skipped.
  const next = () => playing === audio && playNext()
  audio.volume = VOLUME
  audio.addEventListener('ended', next)
  audio.addEventListener('error', next)
  audio.play().catch(next)
}

export function queueTeamSounds(sounds: TeamSound[]): void {
  if (!teamSoundsEnabled.value || teamSoundPreviewing.value) return
  // Each sound is queued only once. Otherwise a player who joins and leaves a hundred times would be heard for minutes.
  queue = [...new Set([...queue, ...sounds])]
  if (!playing) playNext()
}

export function stopTeamSounds(): void {
  queue = []
  playing?.pause()
  playing = null
  teamSoundPreviewing.value = false
}

/** Plays a sample, or stops the one that plays. */
export function previewTeamSound(): void {
  const wasPreviewing = teamSoundPreviewing.value
  stopTeamSounds()
  if (wasPreviewing) return
  teamSoundPreviewing.value = true
  queue.push('joined')
  playNext()
}

watch(teamSoundsEnabled, (isOn) => isOn || stopTeamSounds(), { flush: 'sync' })
