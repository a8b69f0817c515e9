import { defineAsyncComponent } from 'vue'

export { refreshAllInviteRooms } from './cards/invite-poller'
export { useInviteRoomDetail } from './cards/invite-room-detail'
export { myMessageSide, sendShortcut, sendShortcutLabel } from './composer/preferences'
export {
  buildGatheringInviteText,
  buildRoomInviteText,
  formatBoardingCode,
  normalizeRoomCode,
  parseBoardingCode,
} from './model'
export {
  applyRoomPush,
  applyServicePresence,
  forwardChatPush,
  openClubConversation,
  openStewardConversation,
  resyncChat,
  startChatSync,
  unreadCount,
  useChat,
  useRoomSocial,
} from './store'

export const SwitchRoomDialog = defineAsyncComponent(() => import('./cards/SwitchRoomDialog.vue'))
export const SocialView = defineAsyncComponent(() => import('./social/SocialView.vue'))
export const PlayerDialog = defineAsyncComponent(() => import('./player/PlayerDialog.vue'))
