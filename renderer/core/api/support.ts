import type {
  HelpSearchResult,
  SupportCategory,
  SupportTicket,
  SupportTicketSummary,
} from '@vostrala/api/records/support'
import { contentApi, playerApi } from './families'
import { withLists } from './lists'

export const { getPublicHelpArticle } = contentApi
export const getPublicHelpIndex = async (q: string): Promise<HelpSearchResult> =>
  withLists(await contentApi.getPublicHelpIndex({ q }), 'items')
export const getHelpCategories = async (): Promise<SupportCategory[]> =>
  ((await contentApi.getHelpCategories()).items ?? []).map((category) => withLists(category, 'tags'))

export const { playerCreateTicket, playerReplyTicket, playerScoreTicket } = playerApi
export const playerListMyTickets = async (): Promise<SupportTicketSummary[]> =>
  (await playerApi.playerListMyTickets({ page: 1, page_size: 20 })).items ?? []
export const playerGetMyTicket = async (id: number): Promise<SupportTicket> =>
  withLists(await playerApi.playerGetMyTicket(id), 'messages')
