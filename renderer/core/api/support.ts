/*
 * Searches the help pages and lets a user open, answer and score support tickets. A new ticket or
 * message has no id that the caller knows, so these two mutations also take the list from before
 * the request. After a lost answer, the current list is loaded, entries with known ids are
 * dropped, and the text that was sent is looked for in the rest.
 */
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

/**
 * Reads one page of 20 tickets. The check in `playerCreateTicket` searches this page too.
 */
export const playerListMyTickets = async (): Promise<SupportTicketSummary[]> =>
  (await playerApi.playerListMyTickets({ page: 1, page_size: 20 })).items ?? []
export const playerGetMyTicket = async (id: number): Promise<SupportTicket> =>
  withLists(await playerApi.playerGetMyTicket(id), 'messages')

/**
 * Compares ids only: with 1, 2 and 3 now and 1 and 2 before, it returns the item with id 3. An
 * older item whose text has changed doesn't count as added.
 */
const added = <Item extends { id: number }>(now: readonly Item[], before: readonly { id: number }[]) =>
  now.filter(({ id }) => !before.some((known) => known.id === id))

/** `_before` holds the tickets so far, because the new one may have the same subject as an older one. */
export const playerCreateTicket = defineMutation({
  send: (ticket: TicketCreateRequest, _before: readonly SupportTicketSummary[] | null) =>
    playerApi.playerCreateTicket(ticket),
  invalidates: ['support-ticket-list'],
  effect: async ({ subject }, before) => {
    // Without the earlier tickets, an old one with this subject could pass for the new one, so the
    // result stays open.
    if (!before) return null
    const own = added(await playerListMyTickets(), before).find((ticket) => ticket.subject === subject)
    return own ? { answer: { id: own.id } } : null
  },
})

/** `_before` holds the messages so far. */
export const playerReplyTicket = defineMutation({
  send: async (id: number, body: string, _before: readonly SupportTicketMessage[]): Promise<void> => {
    await playerApi.playerReplyTicket(id, { body })
  },
  invalidates: ['support-ticket', 'support-ticket-list'],
  // An earlier message with the same text doesn't count, since its id is in `before`.
  effect: async (id, body, before) =>
    happened(added((await playerGetMyTicket(id)).messages, before).some((message) => message.body === body)),
})

/** Returns the server's thanks. The message is empty if the answer got lost. */
export const playerScoreTicket = defineMutation({
  send: (id: number, score: TicketScoreRequest) => playerApi.playerScoreTicket(id, score),
  invalidates: ['support-ticket'],
  effect: async (id) => ((await playerGetMyTicket(id)).score ? { answer: { message: '' } } : null),
})
