import type { MaybeRefOrGetter } from 'vue'
import { api } from '../../core/api'
import { fetchResource, useResource } from '../../core/data'

const query = ({ signal }: { signal: AbortSignal }) => api.playerBridgeTicketStatus({ signal })

export const useTicketStatus = (enabled: MaybeRefOrGetter<boolean> = true) =>
  useResource('ticket-status', [], query, () => null, enabled)

/** Asks anew. A push that restarts the fetch meanwhile doesn't make it fail, as it would a plain refetch. */
export const fetchTicketStatus = () => fetchResource('ticket-status', query, true)
