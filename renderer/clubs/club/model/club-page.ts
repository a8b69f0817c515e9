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

/** The part of the model that the other parts share: the club on the page, and the user's membership in it. */
export function useClubPage() {
  const route = useRoute()
  const router = useRouter()
  const { currentUser: session, myClubs } = useSession()
  const { selectedClub } = storeToRefs(useWorkspace())

  const listing = useResource('clubs', [])
  /** All clubs, the user's own first. */
  const railClubs = computed(() => {
    const mine = new Set(myClubs.value.map(({ club_id }) => club_id))
    return listing.data.value.toSorted((one, other) => Number(mine.has(other.id)) - Number(mine.has(one.id)))
  })

  const clubId = computed<number>((last) => {
    // When the user leaves, the route changes before the page is gone. Until then, the page keeps its club.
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
  /** A signal that is aborted when another club or another user is shown, or when the page closes. */
  let visit = visits.begin()
  const resets: (() => void)[] = []
  function leave() {
    visit = visits.begin()
    for (const reset of resets) reset()
  }
  // Without `sync`, code after an `await` could run before `leave` aborts its `visit`, and change the next club's page.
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
    /** A function, because a computed value wouldn't notice that the membership has ended in the meantime. */
    membershipActive: () => membershipState(joinedClub.value) === 'active',
    banned: computed(() => Boolean(joinedClub.value?.banned_at)),
    /** Why the last action failed, or empty. The screen shows this text as a notice. */
    channelError: ref(''),
    visit: () => visit,
    /** Registers a function that resets state. It is called when the club or the user changes, or the page closes. */
    onLeave: (reset: () => void) => void resets.push(reset),
  }
}
