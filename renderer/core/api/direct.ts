import { contentApi, playerApi, roomApi } from './families'

/** What views use just as the platform answers it. */
export const { playerRoomListRecentRooms } = roomApi

export const {
  playerReferralStatus,
  playerReferralPrompt,
  playerReferralPreview,
  playerReferralBind,
  playerReferralCode,
  playerMyReferrals,
  playerUnreadLoginMembershipRewards,
  playerAcknowledgeLoginMembershipRewards,
  playerBridgeTicketStatus,
  playerListTicketLedger,
  playerTicketBatches,
  playerListMyTickets,
  playerGetMyTicket,
  playerCreateTicket,
  playerReplyTicket,
  playerScoreTicket,
} = playerApi

export const { getHelpCategories, getPublicHelpIndex, getPublicHelpArticle } = contentApi
