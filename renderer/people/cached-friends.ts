import type { Friend } from '@vostrala/api/records/social'
import { cachedRef } from '../core/data'

/** The friends as the cache holds them; empty until somebody has asked for them. */
export const cachedFriends = cachedRef<Friend[]>('friends', () => [])

export const patchedFriends = (friends: Friend[], userId: number, fields: Partial<Friend>): Friend[] =>
  friends.map((friend) => (friend.user_id === userId ? { ...friend, ...fields } : friend))
