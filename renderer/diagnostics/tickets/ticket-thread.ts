import type { SupportTicket } from '@vostrala/api/records/support'
import { computed, reactive, shallowRef } from 'vue'
import { api } from '../../core/api'
import { accountState } from '../../core/data'
import type { Operations } from '../help/operations'
import type { Tickets } from './tickets'

const untouched = () => ({ reply: '', rating: { score: 5, solved: true, reason: '' } })
export type TicketDraft = ReturnType<typeof untouched>

/** Kept when the page closes, like the draft of a new ticket. */
const typed = accountState(() => ({
  sending: null as keyof TicketDraft | null,
  /** The drafts by ticket id, so that no text is sent to the wrong ticket. */
  drafts: {} as Record<number, TicketDraft>,
}))

/** The user's replies to the open ticket, and the rating of how the ticket was handled. */
export function useTicketThread(tickets: Tickets, { attempt }: Operations) {
  const thanks = shallowRef({ ticketId: 0, text: '' })
  /** The version of the ticket that the user didn't want to rate. For a newer version, the user is asked again. */
  const skipped = shallowRef<SupportTicket | null>(null)

  const thanksText = computed(() =>
    tickets.ticket.data?.id === thanks.value.ticketId ? thanks.value.text : '',
  )
  const asksForRating = computed(() => {
    const ticket = tickets.ticket.data
    const done = ticket?.status === 'solved' || ticket?.status === 'closed'
    return done && !ticket.score && skipped.value !== ticket && thanks.value.ticketId !== ticket.id
  })

  function draftOf(ticketId: number): TicketDraft {
    const { drafts } = typed.value
    drafts[ticketId] ??= untouched()
    return drafts[ticketId]
  }

  async function send(what: keyof TicketDraft, work: () => Promise<unknown>) {
    const current = typed.value
    if (current.sending) return
    current.sending = what
    await attempt(work)
    current.sending = null
  }

  return reactive({
    sending: computed(() => typed.value.sending),
    draftOf,
    thanksText,
    asksForRating,
    skipRating: () => (skipped.value = tickets.ticket.data),

    async reply(ticketId: number) {
      const draft = draftOf(ticketId)
      const { reply } = draft
      const body = reply.trim()
      if (!body) return
      await send('reply', async () => {
        await api.playerReplyTicket(ticketId, body, tickets.ticket.data?.messages ?? [])
        // Removes only the text that was sent. The user may have typed more meanwhile.
        if (draft.reply.startsWith(reply)) draft.reply = draft.reply.slice(reply.length)
      })
    },

    rate: (ticketId: number) =>
      send('rating', async () => {
        const { score, solved, reason } = draftOf(ticketId).rating
        const { message } = await api.playerScoreTicket(ticketId, {
          score,
          is_solved: solved,
          reason: reason.trim(),
        })
        thanks.value = { ticketId, text: message }
      }),
  })
}

export type TicketThread = ReturnType<typeof useTicketThread>
