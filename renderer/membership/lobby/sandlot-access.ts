import { computed, reactive, type MaybeRefOrGetter } from 'vue'
import { isMembershipUsable } from '../../core/club-membership'
import { useAccount } from '../../core/data'
import { useNow } from '../../ui'
import { useClubCatalog } from '../club-catalog'
import { myMembership } from '../my-membership'

export type SandlotAccess = ReturnType<typeof useSandlotAccess>

/** Whether the user may create or join a lobby room. They need a running membership in any club. */
export function useSandlotAccess(enabled: MaybeRefOrGetter<boolean> = true) {
  const account = useAccount()
  const catalog = useClubCatalog(enabled)
  const clock = useNow()

  const eligibleClubs = computed(() => catalog.data.filter((club) => !myMembership(club.id)?.banned_at))
  const memberships = computed(() =>
    account.myClubs.filter((entry) => eligibleClubs.value.some((club) => club.id === entry.club_id)),
  )

  const canCreateNow = (now = Date.now()) => memberships.value.some((entry) => isMembershipUsable(entry, now))

  /** The proposed club: the only one there is, or else the one whose membership has expired last. */
  const preferredClubId = computed(() => {
    if (eligibleClubs.value.length === 1) return eligibleClubs.value[0]!.id
    let latest: { id: number; end: number } | undefined
    for (const { club_id: id, access_until } of memberships.value) {
      const end = Date.parse(access_until ?? '')
      if (end <= clock.value && (!latest || end > latest.end)) latest = { id, end }
    }
    return latest?.id ?? null
  })

  return reactive({
    catalog,
    eligibleClubs,
    canCreateNow,
    canCreate: computed(() => canCreateNow(clock.value)),
    preferredClubId,
  })
}
