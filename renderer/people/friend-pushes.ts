import { isId } from '@vostrala/api/id'
import type { PresenceState } from '@vostrala/api/records/social'
import type { ServerFrame } from '@vostrala/ws-protocol'
import { accountEpoch } from '../core/data'
import { applyFriendPresence } from './presence'

async function reloadLists(): Promise<void> {
  const epoch = accountEpoch.value
  // The push table is in the first script; a plain import would put every endpoint there too.
  const { refreshFriendsAndRequests } = await import('./friend-actions')
  if (epoch === accountEpoch.value) await refreshFriendsAndRequests(true)
}

export function handleFriendPush({ type, user_id: userId, presence }: ServerFrame): void {
  if (type === 'push.friend.request' || type === 'push.friend.accepted') reloadLists().catch(() => {})
  else if (type === 'push.presence' && isId(userId) && typeof presence === 'string')
    applyFriendPresence(userId, presence as PresenceState)
}
