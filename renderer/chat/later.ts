import { personNickname } from '../app/directories'
import { registerPushReceivers } from '../app/push'

// Seams: what the frame asks of chat. No conversation and no friend is loaded, so their pushes have nothing to change.

/** Keeps conversations in step with the server, and the machine's notices with the user's preference. */
export const startChatSync = (_options: { notifications: boolean }): void => {}
/** Over all conversations. */
export const unreadCount = (): number => 0
/** A friend's remark will come before the nickname. */
export const displayName = (userId: number): string => personNickname(userId) ?? '玩家'
/** Follows the machine's catalogue of games and stickers; returns what ends that. */
export const loadCatalog = () => (): void => {}

registerPushReceivers({
  forwardChatPush: () => {},
  applyServicePresence: () => {},
  resyncChat: () => {},
  refreshAllInviteRooms: () => {},
  handleFriendPush: () => {},
})
