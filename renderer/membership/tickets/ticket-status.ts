import type { MaybeRefOrGetter } from 'vue'
import { fetchResource, useResource } from '../../core/resources'

export const useTicketStatus = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useResource('ticket-status', [], { enabled })

/** Loads the status again. If a push restarts the load meanwhile, this doesn't fail, but a plain `refetch` would. */
export const fetchTicketStatus = () => fetchResource('ticket-status', [], { force: true })
