import { computed } from 'vue'
import { personNickname } from '../core/directories'
import { cachedFriends } from './cached-friends'

// One map for all the names on screen, so that none of them searches the list.
const remarks = computed(() => new Map(cachedFriends.value.map(({ user_id, remark }) => [user_id, remark])))

/** The user's own name for a friend, else the player's nickname. */
export const knownName = (userId: number): string | undefined =>
  remarks.value.get(userId) || personNickname(userId)

export const displayName = (userId: number, fallback?: string): string =>
  knownName(userId) || fallback || '玩家'
