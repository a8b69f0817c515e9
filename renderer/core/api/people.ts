/*
 * Reads and changes the user's friends, friend requests, blocks and social preferences, and reads
 * the cards and ratings of players. The changes to friends, requests and blocks go through
 * `defineMutation`: after a lost answer, their `effect` reads the matching list again and looks
 * for the entry, or for its absence. The list functions here serve both the callers and these
 * checks. Preferences are simply sent again instead.
 */
import type {
  BlockEntry,
  FriendRequests,
  PlayerCard,
  PlayerRatings,
  SocialPreferences,
} from '@vostrala/api/records/social'
import { communityApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened, repeatable } from './mutation'

export const listFriends = async () => (await communityApi.listFriends()).items ?? []
export async function listFriendRequests(): Promise<FriendRequests> {
  return withLists(await communityApi.listFriendRequests(), 'incoming', 'outgoing')
}

export const sendFriendRequest = defineMutation({
  // The default `{}` lets callers leave out the second argument, which would otherwise fail to
  // destructure.
  send: async (userId: number, { message = '', source = 'search' } = {}): Promise<void> => {
    await communityApi.createFriendRequest({ user_id: userId, message, source })
  },
  invalidates: ['friends', 'friend-requests'],
  // Only the receiver is compared. An outgoing request to this user counts as sent, whatever its
  // message or source.
  effect: async (userId) =>
    happened((await listFriendRequests()).outgoing.some((request) => request.user_id === userId)),
})

/** Defines a change that ends a friend request. The request is then missing from the lists, as `effect` checks. */
const endRequest = (send: (id: number) => Promise<unknown>) =>
  defineMutation({
    send: async (id: number): Promise<void> => {
      await send(id)
    },
    invalidates: ['friends', 'friend-requests'],
    // Both lists are searched, so the check works for requests in either direction. If the read
    // fails, it rejects, and that isn't taken for a missing request.
    effect: async (id) => {
      const { incoming, outgoing } = await listFriendRequests()
      return happened(![...incoming, ...outgoing].some((request) => request.id === id))
    },
  })
export const acceptFriendRequest = endRequest((id) => communityApi.acceptFriendRequest(id))
export const rejectFriendRequest = endRequest((id) => communityApi.rejectFriendRequest(id))
export const cancelFriendRequest = endRequest((id) => communityApi.cancelFriendRequest(id))

export const setFriendRemark = defineMutation({
  send: async (userId: number, body: { remark?: string; group_name?: string | null }): Promise<void> => {
    await communityApi.setFriendRemark(userId, body)
  },
  invalidates: ['friends'],
  effect: async (userId, { remark, group_name }) => {
    const friend = (await listFriends()).find(({ user_id }) => user_id === userId)
    return happened(friend?.remark === remark && friend?.group_name === group_name)
  },
})
export const deleteFriend = defineMutation({
  send: async (userId: number): Promise<void> => {
    await communityApi.deleteFriend(userId)
  },
  invalidates: ['friends'],
  // Here absence is the proof: the change counts as made once no friend has this user id.
  effect: async (userId) => happened(!(await listFriends()).some(({ user_id }) => user_id === userId)),
})

export const listBlocks = async () => (await communityApi.listBlocks()).items ?? []
export const blockUser = defineMutation({
  // Blocking returns the whole list of blocks, not just the new entry. It also makes the friends
  // and friend requests stale, which unblocking doesn't.
  send: async ({ userId, reason = '' }: { userId: number; reason?: string }): Promise<BlockEntry[]> =>
    (await communityApi.addBlock({ user_id: userId, reason })).items ?? [],
  invalidates: ['blocks', 'player-card', 'rooms', 'friends', 'friend-requests'],
  // The lost answer would have been the list of blocks, so the list just read takes its place.
  // `happened` wouldn't do, as it carries no value.
  effect: async ({ userId }) => {
    const blocks = await listBlocks()
    return blocks.some(({ blocked_user_id }) => blocked_user_id === userId) ? { answer: blocks } : null
  },
})
export const unblockUser = defineMutation({
  send: async (userId: number): Promise<void> => {
    await communityApi.removeBlock(userId)
  },
  invalidates: ['blocks', 'player-card', 'rooms'],
  effect: async (userId) => happened(!(await listBlocks()).some((entry) => entry.blocked_user_id === userId)),
})

export const getSocialPreferences = () => communityApi.getSocialPreferences()
/**
 * Sending the same values twice leaves the same preferences, so no `effect` is needed. No cached
 * resource is reloaded here: the caller gets the new state only as the return value.
 */
export const updateSocialPreferences = repeatable((changes: Partial<SocialPreferences>) =>
  communityApi.updateSocialPreferences(changes),
)

export const getPlayer = async (userId: number): Promise<PlayerCard> =>
  withLists(await communityApi.getPlayer(userId), 'medal_displays')
export const findPlayerByPassport = (passportId: string) => communityApi.findPlayerByPassport(passportId)
export async function getPlayerRatings(userId: number): Promise<PlayerRatings> {
  // Asks for one page of 20 ratings and fetches no further pages.
  return withLists(await communityApi.playerRatings(userId, { page_size: 20 }), 'items')
}
