import type { WarningSound } from './due-warning'
import fiveMinutes from './warning_5_vip.mp3?no-inline'
import tenMinutes from './warning_10_vip.mp3?no-inline'
import ended from './warning_end_vip.mp3?no-inline'

// Left as files by the bundler: the page's policy refuses audio from inside a script.
const files: Record<WarningSound, string> = {
  warning_10_vip: tenMinutes,
  warning_5_vip: fiveMinutes,
  warning_end_vip: ended,
}
let playing: HTMLAudioElement | undefined

export function stopAlarmSound(): void {
  playing?.pause()
  playing = undefined
}

export function playAlarmSound(sound: WarningSound): void {
  stopAlarmSound()
  playing = new Audio(files[sound])
  playing.volume = 0.8
  // The notice tells the same.
  playing.play().catch(() => {})
}
