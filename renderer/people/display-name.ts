import { computed } from 'vue'
import { personNickname } from '../core/directories'
import { cachedFriends } from './cached-friends'

// One map for all names on screen. Otherwise, each name would have to search the whole list.
const remarks = computed(() => new Map(cachedFriends.value.map(({ user_id, remark }) => [user_id, remark])))

/** Returns the user's remark for a friend, or else the player's nickname, if it is known. */
export const knownName = (userId: number): string | undefined =>
  remarks.value.get(userId) || personNickname(userId)

export const displayName = (userId: number, fallback?: string): string =>
  knownName(userId) || fallback || '玩家'
