import type { ActiveRoom, ClubMembership, CurrentUser, StaffClub } from '@vostrala/api/records/session'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { onAccountReset } from './account-epoch'
import { storeContainer } from './store-container'

const useStore = defineStore('account', () => {
  const currentUser = ref<CurrentUser | null>(null)
  const myClubs = ref<ClubMembership[]>([])
  const agentClubs = ref<StaffClub[]>([])
  const stewardClubs = ref<StaffClub[]>([])
  /** The room that the server says this user is in. */
  const currentActiveRoom = ref<ActiveRoom | null>(null)
  /** Counts this page's changes of `currentActiveRoom`: after one, the answer to an older `/me` may be outdated. */
  const seatChanges = ref(0)

  function clear() {
    currentUser.value = null
    myClubs.value = []
    agentClubs.value = []
    stewardClubs.value = []
    currentActiveRoom.value = null
  }
  return { currentUser, myClubs, agentClubs, stewardClubs, currentActiveRoom, seatChanges, clear }
})

/** The `account` store: what `/me` says about the signed-in user. Works inside and outside components. */
export const useAccount = () => useStore(storeContainer)

onAccountReset(() => useAccount().clear())

/** Whether the signed-in user is an agent or a steward of the club. */
export function isClubStaff(clubId: number | null | undefined): boolean {
  const { agentClubs, stewardClubs } = useAccount()
  return clubId != null && [...agentClubs, ...stewardClubs].some((club) => club.id === clubId)
}
