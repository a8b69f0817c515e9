import type { ClubGathering } from '@vostrala/api/records/clubs'
import { api } from '../../core/api'
import { changeResource } from '../../core/resources'

/** Applies the change to a gathering, unless the server's list already contains it. */
const withMe = (gathering: ClubGathering, joins: boolean): ClubGathering =>
  gathering.joined_by_me === joins
    ? gathering
    : { ...gathering, joined_by_me: joins, joined: gathering.joined + (joins ? 1 : -1) }

/** Signs the user up for a gathering or off it, and shows the change at once. */
export async function changeSignUp(clubId: number, gatheringId: number, joins: boolean): Promise<void> {
  const change = joins ? api.joinClubGathering : api.leaveClubGathering
  await change({ clubId, gatheringId })
  // Changes the list at once: the server's new list may take long, and the old one would still offer the button.
  changeResource('club-gatherings', [clubId], (rows) =>
    rows
      .map((row) => (row.id === gatheringId ? withMe(row, joins) : row))
      // A gathering that its last member has left is removed.
      .filter(({ id, joined }) => id !== gatheringId || joined > 0),
  )
}
