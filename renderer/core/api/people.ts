import type {
  BlockEntry,
  FriendRequests,
  PlayerRatings,
  SocialPreferences,
} from '@vostrala/api/records/social'
import { communityApi } from './families'
import { defineMutation } from './mutation'

export const listFriends = async () => (await communityApi.listFriends()).items ?? []
export async function listFriendRequests(): Promise<FriendRequests> {
  const { incoming, outgoing } = await communityApi.listFriendRequests()
  return { incoming: incoming ?? [], outgoing: outgoing ?? [] }
}

export async function postFriendRequest(
  userId: number,
  { message = '', source = 'search' } = {},
): Promise<void> {
  await communityApi.createFriendRequest({ user_id: userId, message, source })
}
export async function acceptFriendRequest(id: number): Promise<void> {
  await communityApi.acceptFriendRequest(id)
}
export async function rejectFriendRequest(id: number): Promise<void> {
  await communityApi.rejectFriendRequest(id)
}
export async function cancelFriendRequest(id: number): Promise<void> {
  await communityApi.cancelFriendRequest(id)
}
export async function setFriendRemark(
  userId: number,
  body: { remark?: string; group_name?: string | null },
): Promise<void> {
  await communityApi.setFriendRemark(userId, body)
}
export async function deleteFriend(userId: number): Promise<void> {
  await communityApi.deleteFriend(userId)
}

export const listBlocks = async () => (await communityApi.listBlocks()).items ?? []
export const blockUser = defineMutation({
  send: async ({ userId, reason = '' }: { userId: number; reason?: string }): Promise<BlockEntry[]> =>
    (await communityApi.addBlock({ user_id: userId, reason })).items ?? [],
  invalidates: ['blocks', 'player-card', 'rooms', 'friends', 'friend-requests'],
})
export const unblockUser = defineMutation({
  send: async (userId: number): Promise<void> => {
    await communityApi.removeBlock(userId)
  },
  invalidates: ['blocks', 'player-card', 'rooms'],
})

export const getSocialPreferences = () => communityApi.getSocialPreferences()
export const updateSocialPreferences = (changes: Partial<SocialPreferences>) =>
  communityApi.updateSocialPreferences(changes)

export const getPlayer = (userId: number) => communityApi.getPlayer(userId)
export const findPlayerByPassport = (passportId: string) => communityApi.findPlayerByPassport(passportId)
export async function getPlayerRatings(userId: number): Promise<PlayerRatings> {
  const { summary, items } = await communityApi.playerRatings(userId, { page_size: 20 })
  return { summary, items: items ?? [] }
}
