import { computed, onScopeDispose, reactive } from 'vue'
import { onResourceChange, refreshResources } from '../../core/data'
import { fetchResource, useResource } from '../../core/resources'
import { useWorkspace } from '../../core/workspace'
import { failureText } from '../../ui'
import type { Operations } from '../help/operations'
import { onTicketPush } from './ticket-pushes'

/** The user's tickets and the one that is open, kept up to date while the page is open. */
export function useTickets({ useOpening }: Operations) {
  const workspace = useWorkspace()

  const reload = (withTicket = true) =>
    refreshResources(withTicket ? ['support-ticket-list', 'support-ticket'] : ['support-ticket-list'])
  // Pushes were missed while the page was closed, so no cached answer may count as up to date.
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
      // Reloads a ticket that is still being opened, too: its answer may be older than this push.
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
    /** Why the shown data may be outdated. If the list has never loaded, the failure is shown in the list's place. */
    reloadFailure: computed(() => {
      const error = (list.data.value && list.error.value) || ticket.error.value
      return error && failureText(error, '操作失败')
    }),
  })
}

export type Tickets = ReturnType<typeof useTickets>
