import { defineAsyncComponent } from 'vue'

export { useInviteRoomDetail } from './cards/invite-room-detail'
export { myMessageSide, sendShortcut, sendShortcutLabel } from './composer/preferences'
export { buildGatheringInviteText, buildRoomInviteText, normalizeRoomCode } from './model'
export {
  applyServicePresence,
  forwardChatPush,
  openClubConversation,
  openStewardConversation,
  resyncChat,
  sendInvites,
  startChatSync,
  unreadCount,
  useChat,
  useRoomSocial,
} from './store'

export const SocialView = defineAsyncComponent(async () => {
  // Loading the 60 files of this view takes a while. Thanks to this delay, the page beside it is drawn first.
  await new Promise((resolve) => setTimeout(resolve))
  return import('./social/SocialView.vue')
})
export const PlayerDialog = defineAsyncComponent(() => import('./player/PlayerDialog.vue'))
