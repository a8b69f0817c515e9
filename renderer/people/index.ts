// The frame imports this file. Its package.json lets the bundler leave out what the frame doesn't use, above all the
// endpoints behind friend-actions.ts; so no module in this folder may do anything by being imported.
export { default as ClubAvatar } from './ClubAvatar.vue'
export { displayName } from './display-name'
export {
  acceptRequest,
  addFriend,
  cancelRequest,
  loadFriendsWithPresence,
  refreshFriendRequests,
  refreshFriends,
  refreshFriendsAndRequests,
  rejectRequest,
  removeFriend,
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
