import { computed, onScopeDispose, reactive } from 'vue'
import { onResourceChange, refreshResources } from '../../core/data'
import { fetchResource, useResource } from '../../core/resources'
import { useWorkspace } from '../../core/workspace'
import { failureText } from '../../ui'
import type { Operations } from '../help/operations'
import { onTicketPush } from './ticket-pushes'

/** The user's tickets and the one that is open, kept up to date while the page is. */
export function useTickets({ useOpening }: Operations) {
  const workspace = useWorkspace()

  const reload = (withTicket = true) =>
    refreshResources(withTicket ? ['support-ticket-list', 'support-ticket'] : ['support-ticket-list'])
  // What was answered while the page was closed has reached nobody here, so no cached copy may pass for fresh.
  void reload()

  const list = useResource('support-ticket-list', [])
  const ticket = useResource('support-ticket', () => [workspace.supportTicket], {
    enabled: () => workspace.supportTicket > 0,
  })
  const { opening, open } = useOpening(
    (id: number) => fetchResource('support-ticket', [id], { force: true }),
    (id) => (workspace.supportTicket = id),
  )

  onScopeDispose(
    onTicketPush(({ ticket_id: id }) => {
      // One that is being opened may have been read from the server just before the push.
      void reload(id === workspace.supportTicket || id === opening.value)
    }),
  )
  onResourceChange(['support-tickets', 'support-ticket'], () => reload())

  return reactive({
    list: reactive(list),
    ticket: reactive(ticket),
    opening,
    open,
    reload,
    /** Why what is shown may be old. A list that never came says so in its own place. */
    reloadFailure: computed(() => {
      const error = (list.data.value && list.error.value) || ticket.error.value
      return error && failureText(error, '操作失败')
    }),
  })
}

export type Tickets = ReturnType<typeof useTickets>
