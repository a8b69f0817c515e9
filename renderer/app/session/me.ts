import type { MeResponse } from '@vostrala/api/records/session'
import { computed } from 'vue'
import { useAccount } from '../data'
import { apiRequest, getClientOnlineId } from '../request'

export const fetchMe = (signal?: AbortSignal) => apiRequest<MeResponse>('/me', { signal })

export const currentUser = computed(() => useAccount().currentUser)
export const myClubs = computed(() => useAccount().myClubs)

export function applyMe(me: MeResponse): void {
  const account = useAccount()
  account.currentUser = me.user
  account.myClubs = (me.clubs ?? []).map(({ id, access_until, joined_at, banned_at, subscribed }) => ({
    club_id: id,
    access_until,
    joined_at,
    banned_at,
    subscribed,
  }))
  account.agentClubs = me.agent_clubs ?? []
  account.stewardClubs = me.steward_clubs ?? []
  account.currentActiveRoom = me.active_room ?? null
}

/** Reloads what the server knows of the signed-in user; does nothing outside an online session. */
export async function refreshMe(signal?: AbortSignal): Promise<void> {
  const onlineId = getClientOnlineId()
  if (!onlineId) return
  const me = await fetchMe(signal)
  if (getClientOnlineId() === onlineId) applyMe(me)
}
