/** The page's conversations and messages, the code that keeps them up to date, and the active room's conversation. */
export { openClubConversation } from './club-conversation'
export { useRoomSocial } from './room-social'
export { sendInvites } from './send-invites'
export { hasDraft, setChatNoticeView, useChat } from './shared-store'
export { openStewardConversation } from './steward-conversation'
export { applyServicePresence, forwardChatPush, resyncChat, startChatSync, unreadCount } from './sync'
export type { StewardToolStep } from './typing'
