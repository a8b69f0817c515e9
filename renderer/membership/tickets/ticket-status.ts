import type { MaybeRefOrGetter } from 'vue'
import { fetchResource, useResource } from '../../core/resources'

export const useTicketStatus = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useResource('ticket-status', [], { enabled })

/** Asks anew. A push that restarts the fetch meanwhile doesn't make it fail, as it would a plain refetch. */
export const fetchTicketStatus = () => fetchResource('ticket-status', [], { force: true })
