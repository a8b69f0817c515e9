import { computed } from 'vue'
import { cachedRef } from '../core/resources'
import { cachedFriends } from './cached-friends'
import { displayName } from './display-name'
import { isOnline } from './presence'

/** The user's friends, sorted by the name that the user sees. Friends who are online come first. */
export const friendList = computed(() =>
  cachedFriends.value.toSorted(
    (a, b) =>
      Number(isOnline(b.presence)) - Number(isOnline(a.presence)) ||
      displayName(a.user_id).localeCompare(displayName(b.user_id)),
  ),
)

const requests = cachedRef('friend-requests', [])
export const incomingRequests = computed(() => requests.value.incoming)
export const outgoingRequests = computed(() => requests.value.outgoing)
