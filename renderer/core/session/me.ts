import { invalidResponse } from '@vostrala/api/error'
import type { CurrentUser, MeResponse } from '@vostrala/api/records/session'
import { computed } from 'vue'
import { createReads, useAccount } from '../data'
import { apiRequest, getClientOnlineId, type RequestOptions } from '../request'

export const currentUser = computed(() => useAccount().currentUser)
export const myClubs = computed(() => useAccount().myClubs)

/** Reads the user from a reply. Throws if the id is missing, which would look like a sign-out to the whole page. */
export function checkUser(user: CurrentUser | undefined): CurrentUser {
  if (!user?.id) throw invalidResponse()
  // Views expect texts, but the server may send null for a name or a picture that was never set.
  return { ...user, nickname: user.nickname ?? '', avatar_url: user.avatar_url ?? '' }
}

const reads = createReads<MeResponse>()

export const fetchMe = (options?: RequestOptions): Promise<MeResponse> =>
  reads.read(async () => {
    const me = await apiRequest<MeResponse>('/me', options)
    return { ...me, user: checkUser(me?.user) }
  })

/** Shows a change of the user everywhere. The answer to a `/me` requested earlier doesn't undo the change. */
export function changeUser(fields: Partial<CurrentUser>): void {
  const account = useAccount()
  if (account.currentUser) account.currentUser = { ...account.currentUser, ...fields }
  reads.changed((me) => ({ ...me, user: { ...me.user, ...fields } }))
}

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

let asked = 0
let answered = 0

/** Reloads the signed-in user's data. Does nothing without an online session. */
export async function refreshMe(): Promise<void> {
  const onlineId = getClientOnlineId()
  if (!onlineId) return
  const account = useAccount()
  const { seatChanges } = account
  const own = ++asked
  const me = await fetchMe()
  // An older answer that arrives last must not replace a newer one: a membership just paid for would disappear.
  if (getClientOnlineId() !== onlineId || own < answered) return
  answered = own
  if (account.seatChanges === seatChanges) return applyMe(me)
  // The user has joined or left a room meanwhile. The answer may be older than that, so its room isn't used.
  applyMe({ ...me, active_room: account.currentActiveRoom })
  await refreshMe()
}
