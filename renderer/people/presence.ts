/*
 * Gives presence states their labels and writes a pushed presence into the cached friend.
 */
import type { PresenceState } from '@vostrala/api/records/social'
import { changeFriend } from './cached-friends'

const labels = new Map<string | undefined, string>([
  ['online', '在线'],
  ['offline', '离线'],
  ['just_now', '刚刚在线'],
  ['today', '今天在线'],
  ['days_3', '3 天前在线'],
  ['week', '一周前在线'],
  ['month', '一个月前在线'],
  ['long_ago', '很久未上线'],
])

export const isOnline = (state: string | undefined): boolean => state === 'online'
/**
 * An unknown or undefined state gives an empty text.
 */
export const presenceText = (state: string | undefined): string => labels.get(state) ?? ''

/**
 * Changes nothing if the user isn't in the cached list.
 */
export const applyFriendPresence = (userId: number, presence: PresenceState): void =>
  changeFriend(userId, { presence })
