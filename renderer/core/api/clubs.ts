import type { Club, ClubApplicationRequest } from '@vostrala/api/records/clubs'
import type { Sent } from '@vostrala/api/records/page'
import { communityApi, playerApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened } from './mutation'

const PAGE_SIZE = 100

const readClub = (club: Sent<Club>): Club => withLists(club, 'tags', 'links')

export async function listAllClubs(keyword?: string): Promise<Club[]> {
  const clubs: Club[] = []
  for (let page = 1; ; page += 1) {
    const { items, total } = await communityApi.listClubs({ keyword, page, page_size: PAGE_SIZE })
    if (!items?.length) return clubs
    clubs.push(...items.map(readClub))
    if (clubs.length >= total) return clubs
  }
}

export async function getClubDetail(id: number) {
  const reply = await communityApi.getClub(id)
  return { ...reply, club: readClub(reply.club) }
}
export const getClubPricing = (id: number) => playerApi.playerGetClubPricing(id)

export const listMyClubApplications = async () => (await communityApi.listMyClubApplications()).items ?? []
export const createClubApplication = defineMutation({
  send: (body: ClubApplicationRequest) => communityApi.createClubApplication(body),
  invalidates: ['club-applications'],
  effect: async ({ club_name }) => {
    const applications = await listMyClubApplications()
    const sent = applications.find((entry) => entry.status === 'pending' && entry.club_name === club_name)
    return sent ? { answer: sent } : null
  },
})

export const listClubGatherings = async (clubId: number) =>
  (await playerApi.playerListClubGatherings(clubId)).items ?? []

interface GatheringRef {
  clubId: number
  gatheringId: number
}
const changeGathering = (send: (clubId: number, gatheringId: number) => Promise<unknown>, joins: boolean) =>
  defineMutation({
    send: async ({ clubId, gatheringId }: GatheringRef): Promise<void> => {
      await send(clubId, gatheringId)
    },
    invalidates: ['club-gatherings'],
    // A gathering missing from the list counts as left: the server removes it when its last member leaves.
    effect: async ({ clubId, gatheringId }) => {
      const gathering = (await listClubGatherings(clubId)).find(({ id }) => id === gatheringId)
      return happened((gathering?.joined_by_me ?? false) === joins)
    },
  })
export const joinClubGathering = changeGathering(playerApi.playerJoinClubGathering, true)
export const leaveClubGathering = changeGathering(playerApi.playerLeaveClubGathering, false)
