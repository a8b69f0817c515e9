// The first script imports this file. Thanks to `unusedIsLeftOut` in vite.config.ts, it doesn't contain what only other
// scripts use, such as friend-actions.ts. For this, no module here may have side effects when it is imported.
export { default as ClubAvatar } from './ClubAvatar.vue'
export { displayName } from './display-name'
export {
  refreshFriendRequests,
  refreshFriends,
  refreshFriendsAndRequests,
  updateFriend,
} from './friend-actions'
export { friendList, incomingRequests, outgoingRequests } from './friend-lists'
export { handleFriendPush } from './friend-pushes'
export { default as MedalBadge } from './MedalBadge.vue'
export { default as PlayerAvatar } from './PlayerAvatar.vue'
export { default as PlayerMedals } from './PlayerMedals.vue'
export { default as PlayerName } from './PlayerName.vue'
export { default as PlayerTitle } from './PlayerTitle.vue'
export { pointDelta, points, pointText } from './points'
export { applyFriendPresence, isOnline, presenceText } from './presence'
