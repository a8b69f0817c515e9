import type { Club, ClubApplicationRequest, ClubReply } from '@vostrala/api/records/clubs'
import { checkoutApi, communityApi, playerApi } from './families'
import { defineMutation } from './mutation'

const PAGE_SIZE = 100

const withLists = (club: ClubReply): Club => ({ ...club, tags: club.tags ?? [], links: club.links ?? [] })

export async function listAllClubs(keyword?: string): Promise<Club[]> {
  const clubs: Club[] = []
  for (let page = 1; ; page += 1) {
    const { items, total } = await communityApi.listClubs({ keyword, page, page_size: PAGE_SIZE })
    if (!items?.length) return clubs
    clubs.push(...items.map(withLists))
    if (clubs.length >= total) return clubs
  }
}

export async function getClubDetail(id: number) {
  const reply = await communityApi.getClub(id)
  return { ...reply, club: withLists(reply.club) }
}
export const getClubPricing = (id: number) => checkoutApi.playerGetClubPricing(id)

export const listMyClubApplications = async () => (await communityApi.listMyClubApplications()).items ?? []
export const createClubApplication = (body: ClubApplicationRequest) =>
  communityApi.createClubApplication(body)

export interface GatheringRef {
  clubId: number
  gatheringId: number
}
export const listClubGatherings = async (clubId: number) =>
  (await playerApi.playerListClubGatherings(clubId)).items
export const joinClubGathering = defineMutation({
  send: ({ clubId, gatheringId }: GatheringRef) => playerApi.playerJoinClubGathering(clubId, gatheringId),
  invalidates: ['club-gatherings'],
})
export const leaveClubGathering = defineMutation({
  send: ({ clubId, gatheringId }: GatheringRef) => playerApi.playerLeaveClubGathering(clubId, gatheringId),
  invalidates: ['club-gatherings'],
})
