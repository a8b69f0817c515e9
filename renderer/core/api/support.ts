import type {
  HelpSearchResult,
  SupportCategory,
  SupportTicket,
  SupportTicketMessage,
  SupportTicketSummary,
  TicketCreateRequest,
  TicketScoreRequest,
} from '@vostrala/api/records/support'
import { contentApi, playerApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened } from './mutation'

export const { getPublicHelpArticle } = contentApi
export const getPublicHelpIndex = async (q: string): Promise<HelpSearchResult> =>
  withLists(await contentApi.getPublicHelpIndex({ q }), 'items')
export const getHelpCategories = async (): Promise<SupportCategory[]> =>
  ((await contentApi.getHelpCategories()).items ?? []).map((category) => withLists(category, 'tags'))

export const playerListMyTickets = async (): Promise<SupportTicketSummary[]> =>
  (await playerApi.playerListMyTickets({ page: 1, page_size: 20 })).items ?? []
export const playerGetMyTicket = async (id: number): Promise<SupportTicket> =>
  withLists(await playerApi.playerGetMyTicket(id), 'messages')

const added = <Item extends { id: number }>(now: readonly Item[], before: readonly { id: number }[]) =>
  now.filter(({ id }) => !before.some((known) => known.id === id))

/** `before`, the tickets that were there, tells the new one from an older one of the same words. */
export const playerCreateTicket = defineMutation({
  send: (ticket: TicketCreateRequest, _before: readonly SupportTicketSummary[] | null) =>
    playerApi.playerCreateTicket(ticket),
  invalidates: ['support-ticket-list'],
  effect: async ({ subject }, before) => {
    if (!before) return null
    const own = added(await playerListMyTickets(), before).find((ticket) => ticket.subject === subject)
    return own ? { answer: { id: own.id } } : null
  },
})

/** `before`: the messages that were there. */
export const playerReplyTicket = defineMutation({
  send: async (id: number, body: string, _before: readonly SupportTicketMessage[]): Promise<void> => {
    await playerApi.playerReplyTicket(id, { body })
  },
  invalidates: ['support-ticket', 'support-ticket-list'],
  effect: async (id, body, before) =>
    happened(added((await playerGetMyTicket(id)).messages, before).some((message) => message.body === body)),
})

/** Answers with the server's thanks, which may have got lost. */
export const playerScoreTicket = defineMutation({
  send: (id: number, score: TicketScoreRequest) => playerApi.playerScoreTicket(id, score),
  invalidates: ['support-ticket'],
  effect: async (id) => ((await playerGetMyTicket(id)).score ? { answer: { message: '' } } : null),
})
