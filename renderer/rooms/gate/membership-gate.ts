import type { RoomDetail } from '@vostrala/api/records/rooms'
import { isMembershipRequired } from '../../core/api/refusals'
import { isMembershipUsable } from '../../core/club-membership'
import { isClubStaff } from '../../core/data'
import { useSession } from '../../core/session'

/** The membership that a room requires. `sandlot`: a membership of any club, for a room of the open lobby. */
export interface MembershipGate {
  mode: 'sandlot' | 'club_nonmember' | 'club_expired'
  clubId: number | null
  clubName: string
}

type RoomClub = Pick<RoomDetail, 'club_id' | 'club_name'>

const sandlotGate = (): MembershipGate => ({ mode: 'sandlot', clubId: null, clubName: '' })
const clubGate = (mode: MembershipGate['mode'], room: RoomClub): MembershipGate => ({
  mode,
  clubId: room.club_id,
  clubName: room.club_name || '该俱乐部',
})

/** Returns the membership to offer before joining. Null if none is needed or the room would refuse the user anyway. */
export function membershipPrecheck(room: RoomDetail): MembershipGate | null {
  const { currentUser, myClubs } = useSession()
  if (!currentUser.value || room.event_id || isClubStaff(room.club_id)) return null
  if (room.status === 'closed' || room.locked || room.player_count >= room.max_players) return null
  if (!room.club_id) return myClubs.value.some((entry) => isMembershipUsable(entry)) ? null : sandlotGate()

  const entry = myClubs.value.find(({ club_id }) => club_id === room.club_id)
  if (!entry) return clubGate('club_nonmember', room)
  return entry.banned_at || isMembershipUsable(entry) ? null : clubGate('club_expired', room)
}

/** Returns the membership to offer after a refused join, or null if the refusal has another reason. */
export function membershipGateFromError(room: RoomClub, error: unknown): MembershipGate | null {
  if (!isMembershipRequired(error)) return null
  if (error.code === 'membership_required') return sandlotGate()
  if (!room.club_id) return null
  return clubGate(error.code === 'club_membership_expired' ? 'club_expired' : 'club_nonmember', room)
}
