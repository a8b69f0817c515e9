import type { Club } from '@vostrala/api/records/clubs'
import { shallowRef, watch } from 'vue'
import { useRoomRealname } from '../../../rooms'
import type { ClubPage } from './club-page'
import type { ClubsMembers } from './members'

/** The form for a new room of the club, and the check of the user's real name that comes before it. */
export function useRoomCreation(page: ClubPage) {
  const { needsRoomRealname, roomRealnameOpen, requireRoomRealname, closeRoomRealname } = useRoomRealname()
  const creatingClub = shallowRef<Club | null>(null)
  /** The club for whose room the user has bought a membership, while their real name isn't verified yet. */
  const waitingClub = shallowRef<Club | null>(null)

  function openRoomForm(club: Club): boolean {
    if (!requireRoomRealname()) return false
    creatingClub.value = club
    return true
  }

  watch([roomRealnameOpen, needsRoomRealname], ([open, needed]) => {
    const club = waitingClub.value
    if (!club || (open && needed)) return
    waitingClub.value = null
    if (needed || !page.membershipActive()) return
    closeRoomRealname()
    openRoomForm(club)
  })
  page.onLeave(() => {
    creatingClub.value = waitingClub.value = null
    closeRoomRealname()
  })

  return {
    openAfterPurchase(club: Club) {
      if (!openRoomForm(club)) waitingClub.value = club
    },
    members: { creatingClub, openRoomForm } satisfies ClubsMembers,
  }
}
