/*
 * Loads friends and friend requests through the resource cache, and edits a friend's remark and
 * group. An edit goes to the cache first and then to the server, and a failure undoes it before
 * the error is passed on.
 */
import { api } from '../core/api'
import { accountSignal } from '../core/data'
import { fetchResource } from '../core/resources'
import { cachedFriends, changeFriend } from './cached-friends'

export const refreshFriends = (force = false) => fetchResource('friends', [], { force })

export const refreshFriendRequests = (force = false) => fetchResource('friend-requests', [], { force })

export async function refreshFriendsAndRequests(force = false): Promise<void> {
  await Promise.all([refreshFriends(force), refreshFriendRequests(force)])
}

const cachedFriend = (userId: number) => cachedFriends.value.find((friend) => friend.user_id === userId)

/** Shows the new remark and group at once. After a failure the old values return, unless they have changed again. */
export async function updateFriend(
  userId: number,
  { remark, groupName }: { remark: string; groupName: string | null },
): Promise<void> {
  // Taken before the request, because another account may be signed in by the time it fails.
  const account = accountSignal()
  const before = cachedFriend(userId)
  const fields = { remark, group_name: groupName }
  changeFriend(userId, fields)
  try {
    await api.setFriendRemark(userId, fields)
  } catch (failure) {
    // Read again, as a later edit may have landed: if `one` fails after `two` was set, `two`
    // stays.
    const now = cachedFriend(userId)
    if (before && now && !account.aborted)
      changeFriend(userId, {
        remark: now.remark === remark ? before.remark : now.remark,
        group_name: now.group_name === groupName ? before.group_name : now.group_name,
      })
    throw failure
  }
}
