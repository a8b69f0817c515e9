import type { Friend } from '@vostrala/api/records/social'
import { cachedRef, changeResource } from '../core/resources'

/** The friends in the query cache. Empty until they have been loaded. */
export const cachedFriends = cachedRef('friends', [])

export const changeFriend = (userId: number, fields: Partial<Friend>): void =>
  changeResource('friends', [], (friends) =>
    friends.map((friend) => (friend.user_id === userId ? { ...friend, ...fields } : friend)),
  )
