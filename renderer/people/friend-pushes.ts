/*
 * Turns pushes into friend state: a request or an acceptance reloads both lists and ignores
 * failures, while a presence goes straight to the cached friend, unless its id or type is wrong.
 */
import { isId } from '@vostrala/api/id'
import type { PresenceState } from '@vostrala/api/records/social'
import type { Push } from '@vostrala/ws-protocol'
import { refreshFriendsAndRequests } from './friend-actions'
import { applyFriendPresence } from './presence'

export function handleFriendPush(
  push: Push<'push.presence' | 'push.friend.request' | 'push.friend.accepted'>,
): void {
  if (push.type !== 'push.presence') refreshFriendsAndRequests(true).catch(() => {})
  else if (isId(push.user_id) && typeof push.presence === 'string')
    applyFriendPresence(push.user_id, push.presence as PresenceState)
}
