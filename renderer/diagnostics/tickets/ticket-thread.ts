import type { SupportTicket } from '@vostrala/api/records/support'
import { computed, reactive, ref, shallowRef } from 'vue'
import { api } from '../../core/api'
import { onAccountReset } from '../../core/data'
import { inTime } from '../../core/request'
import type { Operations } from '../help/operations'
import type { Tickets } from './tickets'

const empty = () => ({
  sending: false,
  /** By ticket: what was meant for one must not go to another. */
  drafts: {} as Record<number, string>,
})
/** Outlives the page, as a new ticket's draft does. */
const typed = ref(empty())
onAccountReset(() => (typed.value = empty()))

/** What the user says to the open ticket: further messages, and how well it was handled. */
export function useTicketThread(tickets: Tickets, { attempt }: Operations) {
  const rating = reactive({ score: 5, solved: true, reason: '' })
  const thanks = shallowRef({ ticketId: 0, text: '' })
  /** The copy of the ticket for which the user didn't want to rate; the next one asks again. */
  const skipped = shallowRef<SupportTicket | null>(null)

  const thanksText = computed(() =>
    tickets.ticket.data?.id === thanks.value.ticketId ? thanks.value.text : '',
  )
  const asksForRating = computed(() => {
    const ticket = tickets.ticket.data
    const done = ticket?.status === 'solved' || ticket?.status === 'closed'
    return done && !ticket.score && skipped.value !== ticket && thanks.value.ticketId !== ticket.id
  })

  async function send(work: (ticketId: number) => Promise<unknown>) {
    const id = tickets.ticket.data?.id
    const current = typed.value
    if (!id || current.sending) return
    current.sending = true
    await attempt(async () => {
      await inTime(work(id))
      // A reload that stalls is no failure of what was sent.
      await inTime(tickets.reload()).catch(() => {})
    })
    current.sending = false
  }

  return reactive({
    typed,
    rating,
    thanksText,
    asksForRating,
    skipRating: () => (skipped.value = tickets.ticket.data),

    async reply() {
      const { drafts } = typed.value
      const draft = drafts[tickets.ticket.data?.id ?? 0] ?? ''
      const body = draft.trim()
      if (!body) return
      await send(async (id) => {
        await api.playerReplyTicket(id, { body })
        // Who has gone on typing keeps what is new.
        if (drafts[id]?.startsWith(draft)) drafts[id] = drafts[id].slice(draft.length)
      })
    },

    rate: () =>
      send(async (ticketId) => {
        const { score, solved, reason } = rating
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
