import { changeEntries } from './write'

interface Club {
  id: number
  online_count?: number
}

/** Writes pushed online counts into the cached clubs, so that no club list has to be fetched again. */
export function applyClubOnlineCounts(counts: ReadonlyMap<number, number>): void {
  const counted = <C extends Club>(club: C): C => {
    const count = counts.get(club.id)
    return count === undefined || count === club.online_count ? club : { ...club, online_count: count }
  }
  changeEntries('clubs', [], (clubs) => (clubs as Club[]).map(counted))
  for (const id of counts.keys())
    changeEntries('club-detail', [id], (detail) => {
      const { club } = detail as { club: Club }
      return { ...(detail as object), club: counted(club) }
    })
}
