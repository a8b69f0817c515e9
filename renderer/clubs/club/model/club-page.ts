import { isId } from '@vostrala/api/id'
import { storeToRefs } from 'pinia'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { membershipState } from '../../../core/club-membership'
import { accountEpoch, useLatest } from '../../../core/data'
import { useResource } from '../../../core/resources'
import { useSession } from '../../../core/session'
import { useWorkspace } from '../../../core/workspace'

export type ClubPage = ReturnType<typeof useClubPage>

/** What all subjects of the page share: which club it shows, and where the user stands with it. */
export function useClubPage() {
  const route = useRoute()
  const router = useRouter()
  const { currentUser: session, myClubs } = useSession()
  const { selectedClub } = storeToRefs(useWorkspace())

  const listing = useResource('clubs', [])
  /** The user's own clubs first. */
  const railClubs = computed(() => {
    const mine = new Set(myClubs.value.map(({ club_id }) => club_id))
    return listing.data.value.toSorted((one, other) => Number(mine.has(other.id)) - Number(mine.has(one.id)))
  })

  const clubId = computed<number>((last) => {
    // The route moves on before the page is gone, and the page must not turn to another club meanwhile.
    if (route.name !== 'clubs') return last ?? 0
    const asked = Number(route.query.club)
    if (isId(asked)) return asked
    const remembered = railClubs.value.find(({ id }) => id === selectedClub.value)
    return (remembered ?? railClubs.value[0])?.id ?? 0
  })
  watch(
    clubId,
    (id) => {
      if (id > 0) selectedClub.value = id
    },
    { immediate: true, flush: 'sync' },
  )

  const shown = computed(() => clubId.value > 0)
  const detail = useResource('club-detail', () => [clubId.value], { enabled: shown })
  const selected = computed(() => {
    const club = detail.data.value?.club
    return club?.id === clubId.value ? club : null
  })
  const joinedClub = computed(() => myClubs.value.find(({ club_id }) => club_id === clubId.value))

  const visits = useLatest()
  /** Aborted as soon as the same user no longer looks at the same club. */
  let visit = visits.begin()
  const resets: (() => void)[] = []
  function leave() {
    visit = visits.begin()
    for (const reset of resets) reset()
  }
  // Synchronous, so that after an `await` the visit alone tells whether club, account and page are still the same.
  watch([clubId, accountEpoch, () => session.value?.id], leave, { flush: 'sync' })
  onScopeDispose(leave)

  return {
    router,
    session,
    listing,
    railClubs,
    clubId,
    shown,
    detail,
    selected,
    joinedClub,
    /** Asked when it counts: a membership ends by the clock, which no computed value sees. */
    membershipActive: () => membershipState(joinedClub.value) === 'active',
    banned: computed(() => Boolean(joinedClub.value?.banned_at)),
    /** Why the last step failed; the screen shows it as a notice. */
    channelError: ref(''),
    visit: () => visit,
    /** What was begun at one club, or by one user, must not go on at the next. */
    onLeave: (reset: () => void) => void resets.push(reset),
  }
}
