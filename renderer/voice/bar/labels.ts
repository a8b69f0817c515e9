/*
 * Puts the voice bar's status and speakers into words. Speakers are first reduced to names and
 * sorted with the local user in front. Equal names are then merged, and only the first two are
 * written out.
 */
import { displayName } from '../../people'
import type { VoiceSpeaker, VoiceStatus } from '../session/context'

const NAMES_SHOWN = 2

export const statusLabels: Record<VoiceStatus, string> = {
  idle: '语音未连接',
  connecting: '正在连接',
  connected: '语音已连接',
  reconnecting: '正在重连',
  error: '语音连接失败',
}

function nameOf({ local, userId, name }: VoiceSpeaker): string {
  if (local) return '我'
  return userId === null ? name || '有人' : displayName(userId, name || '有人')
}

/** Says who is speaking. The names are sorted, because the media room's order by loudness changes all the time. */
export function describeSpeakers(speakers: VoiceSpeaker[]): string {
  const sorted = speakers
    .map((speaker) => ({ local: speaker.local, name: nameOf(speaker) }))
    .toSorted((a, b) => Number(b.local) - Number(a.local) || a.name.localeCompare(b.name, 'zh-CN'))
  // Merging comes before counting, so the number is one of distinct names.
  const names = [...new Set(sorted.map(({ name }) => name))]
  if (names.length === 0) return ''
  const shown = names.slice(0, NAMES_SHOWN).join('、')
  return names.length > NAMES_SHOWN ? `${shown} 等 ${names.length} 人正在说话` : `${shown} 正在说话`
}
