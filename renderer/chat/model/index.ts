/** Functions without state for the texts and the order of messages and conversations, and for codes to share. */
export type { ChatMessage } from '@vostrala/api/records/chat'
export {
  compareConversations,
  conversationAvatar,
  conversationLabel,
  conversationSummary,
  hasMention,
  isFutureTime,
  lastMessagePreview,
  prefixSender,
  readableText,
  sortConversations,
} from './conversations'
export { neighbourImageId, viewableImages } from './images'
export { isCheckinKind, isKnownMessageKind, traitsOf, unsupportedMessageText } from './message-kinds'
export { decodeMentions, encodeMentions, mentionLabel, renderMentionText, type MentionSpan } from './mentions'
export {
  checkinMessageText,
  classifySeq,
  diceValueOf,
  inviteOf,
  lastMessageFields,
  stickerOf,
  systemEventText,
} from './messages'
export { isRetryableError, retryWithBackoff } from './retry'
export {
  countsAsServiceUnread,
  isFromOtherParty,
  isServiceKind,
  isServiceSteward,
  isStewardConversationFor,
} from './service-sides'
export {
  buildGatheringInviteText,
  buildRoomInviteText,
  normalizeRoomCode,
  parseBoardingCode,
  type BoardingCode,
} from './share-codes'
