import type { Friend, PresenceState } from '@vostrala/api/records/social'
import { accountEpoch, accountKey, queryCache } from '../core/data'
import { patchedFriends } from './cached-friends'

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
export const presenceText = (state: string | undefined): string => labels.get(state) ?? ''

/** One for each fetch of the friends that runs now. */
const loads = new Set<{ epoch: number; pushed: Map<number, PresenceState> }>()

/** Fetches the friends; a presence that is pushed meanwhile is newer than the answer and wins over it. */
export async function withPushedPresence(fetchFriends: () => Promise<Friend[]>): Promise<Friend[]> {
  const load = { epoch: accountEpoch.value, pushed: new Map<number, PresenceState>() }
  loads.add(load)
  try {
    const friends = await fetchFriends()
    return friends.map((friend) => ({
      ...friend,
      presence: load.pushed.get(friend.user_id) ?? friend.presence,
    }))
  } finally {
    loads.delete(load)
  }
}

export function applyFriendPresence(userId: number, presence: PresenceState): void {
  for (const { epoch, pushed } of loads) if (epoch === accountEpoch.value) pushed.set(userId, presence)

  const entry = queryCache().get<Friend[]>(accountKey('friends'))
  if (!entry) return
  const state = entry.state.value
  if (!state.data?.some((friend) => friend.user_id === userId && friend.presence !== presence)) return
  // Past the cache's own setter, which would count the whole list as fresh.
  entry.state.value = { ...state, data: patchedFriends(state.data, userId, { presence }) } as typeof state
}
