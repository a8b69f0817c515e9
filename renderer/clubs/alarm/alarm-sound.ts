import type { WarningSound } from './due-warning'
import fiveMinutes from './warning_5_vip.mp3?no-inline'
import tenMinutes from './warning_10_vip.mp3?no-inline'
import ended from './warning_end_vip.mp3?no-inline'

// `?no-inline` keeps these as files, because the page's security policy refuses audio that is embedded in a script.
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
  // If the sound can't be played, the notice still warns the user.
  playing.play().catch(() => {})
}
