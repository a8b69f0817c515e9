import type { Friend } from '@vostrala/api/records/social'
import { api } from '../core/api'
import { accountEpoch, accountKey, fetchResource, queryCache } from '../core/data'
import { cachedFriends, patchedFriends } from './cached-friends'
import { withPushedPresence } from './presence'

/** The query of the `friends` resource. */
export const loadFriendsWithPresence = (): Promise<Friend[]> => withPushedPresence(api.listFriends)

export const refreshFriends = (force = false) => fetchResource('friends', loadFriendsWithPresence, force)

export const refreshFriendRequests = (force = false) =>
  fetchResource('friend-requests', api.listFriendRequests, force)

export async function refreshFriendsAndRequests(force = false): Promise<void> {
  await Promise.all([refreshFriends(force), refreshFriendRequests(force)])
}

export async function addFriend(userId: number, note?: { message?: string; source?: string }): Promise<void> {
  await api.postFriendRequest(userId, note)
  await refreshFriendRequests(true)
}

export async function acceptRequest(requestId: number): Promise<void> {
  await api.acceptFriendRequest(requestId)
  await refreshFriendsAndRequests(true)
}

export async function rejectRequest(requestId: number): Promise<void> {
  await api.rejectFriendRequest(requestId)
  await refreshFriendRequests(true)
}

export async function cancelRequest(requestId: number): Promise<void> {
  await api.cancelFriendRequest(requestId)
  await refreshFriendRequests(true)
}

export async function removeFriend(userId: number): Promise<void> {
  await api.deleteFriend(userId)
  await refreshFriends(true)
}

const cachedFriend = (userId: number) => cachedFriends.value.find((friend) => friend.user_id === userId)

function patchFriend(userId: number, fields: Partial<Friend>): void {
  cachedFriends.value = patchedFriends(cachedFriends.value, userId, fields)
}

/** Shows the new remark and group at once; a failure takes back those that no later change has replaced. */
export async function updateFriend(
  userId: number,
  { remark, groupName }: { remark: string; groupName: string | null },
): Promise<void> {
  const epoch = accountEpoch.value
  const before = cachedFriend(userId)
  const fields = { remark, group_name: groupName }
  // Without the row there is nothing to show, and an empty list would pass for the server's answer.
  if (before) {
    // A fetch that runs now would bring the old values back.
    queryCache().cancelQueries({ key: accountKey('friends') })
    patchFriend(userId, fields)
  }
  try {
    await api.setFriendRemark(userId, fields)
  } catch (failure) {
    const now = cachedFriend(userId)
    if (before && now && epoch === accountEpoch.value)
      patchFriend(userId, {
        remark: now.remark === remark ? before.remark : now.remark,
        group_name: now.group_name === groupName ? before.group_name : now.group_name,
      })
    throw failure
  }
}
