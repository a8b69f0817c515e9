import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import { membershipOf } from './membership'

export type TeamSound = 'left' | 'joined' | 'moved'

const membersOf = ({ memberships }: RoomTeamsSnapshot, teamId: number) =>
  memberships.filter(({ team_id }) => team_id === teamId).map(({ user_id }) => user_id)

/** Returns a function that gets each new snapshot, or null between rooms, and returns the sounds to play. */
export function createTeamSoundRule() {
  let previous: RoomTeamsSnapshot | null = null
  /** Moves up to this revision cause no sound: they are older than the first snapshot or had their sound already. */
  let toldRevision = 0

  return (snapshot: RoomTeamsSnapshot | null, userId: number | null | undefined): TeamSound[] => {
    const before = previous
    previous = snapshot
    if (snapshot && !before) toldRevision = snapshot.revision
    const was = membershipOf(before, userId)
    const is = membershipOf(snapshot, userId)
    if (!before || !snapshot || !was || !is) return []

    const sounds: TeamSound[] = []
    const { change, revision } = snapshot
    const isOwnMove =
      change?.member_id === is.user_id &&
      change.from_team_id !== change.to_team_id &&
      change.to_team_id === is.team_id
    if (isOwnMove && revision > toldRevision) {
      toldRevision = revision
      if (change.actor_id !== userId) sounds.push('moved')
    }
    if (was.team_id > 0 && was.team_id === is.team_id) {
      const former = membersOf(before, is.team_id)
      const present = membersOf(snapshot, is.team_id)
      if (former.some((id) => !present.includes(id))) sounds.push('left')
      if (present.some((id) => !former.includes(id))) sounds.push('joined')
    }
    return sounds
  }
}
