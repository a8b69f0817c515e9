import type { LeaderboardQuery } from '@vostrala/api/records/growth'
import type { SocialPreferences } from '@vostrala/api/records/social'
import { api } from '../api'
import { resource, type ResourceName } from '../data'
import { createTurns } from './turns'

const none = () => []
const invitationTurn = createTurns(4)
const noPage = () => ({ items: [], total: 0, page: 1, page_size: 1 })
const noEvents = () => ({ items: [], registered: [], mine: [] })

type LobbyFilters = [
  // The code of a game, or "all". Must come first: pushes use it to find the lists that they concern.
  game: string,
  sort: string,
  tags: string,
  page: number,
  hideLocked: boolean,
  hidePassword: boolean,
]
type Standing = [period: NonNullable<LeaderboardQuery['period']>, game: string, club: number | 'all']

/**
 * All queries of the page: the request for the given parameters, and what views show until the answer is there. The
 * cache finds an answer by its parameters, so a query must not read anything else.
 */
export const queries = {
  // account and profile
  identities: resource(() => api.listIdentities()),
  mfa: resource(() => api.getMfaStatus()),
  'steam-library': resource(() => api.getMySteamLibrary()),
  'club-applications': resource(() => api.listMyClubApplications(), none),
  growth: resource(() => api.getMyGrowth()),
  medals: resource(() => api.listMedals(), none),
  'exp-ledger': resource(() => api.listExpLedger(), none),
  leaderboard: resource(([period, game, club]: Standing, signal) =>
    api.getLeaderboard(period, game, club, signal),
  ),
  'player-card': resource(([userId]: [number]) => api.getPlayer(userId)),
  'player-card/ratings': resource(([userId]: [number]) => api.getPlayerRatings(userId)),

  // rooms
  rooms: resource(
    ([game, sort, tags, page, hide_locked, hide_password]: LobbyFilters) =>
      api.listRooms({
        game: game === 'all' ? undefined : game,
        sort,
        tags,
        page,
        hide_locked,
        hide_password,
      }),
    noPage,
  ),
  'rooms/recent': resource(([page]: [number], signal) => api.playerRoomListRecentRooms(page, signal), noPage),
  'room-stats': resource(() => api.getRoomStats()),
  'room-detail': resource(([id]: [number], signal) => api.getRoom(id, signal)),
  'room-events': resource(([clubId]: [number]) => api.listClubRoomEvents(clubId), none),
  // The user's own hosts. Each says whether it fits the room's game.
  'cloud-hosts': resource(
    ([roomId]: [number]) => api.listCloudHosts(roomId),
    () => ({ items: [], active_count: 0, limit: 2 }),
  ),
  // The request needs only the room. The host and its status make the cache keep the answers about two hosts apart.
  'cloud-game-status': resource(
    ([roomId]: [roomId: number, hostId: number | null, hostStatus: string | null]) =>
      api.getRoomCloudGameStatus(roomId),
  ),
  'game-tags': resource(
    ([game]: [string]) => api.getGameTags(game),
    () => ({ items: [], maxPerRoom: 0 }),
  ),
  // A chat can be full of invitations, so only a few requests run at once. All cards of a room share its `enabled`, so
  // a card that needs no answer passes 0 as the room.
  'invite-room': resource(async ([id]: [number], signal) =>
    id ? invitationTurn(signal, () => api.getRoomInvitePreview(id, signal)) : null,
  ),
  'invite-room-code': resource(
    ([code]: [string], signal) => api.resolveRoomCode(code, signal),
    () => 0,
  ),

  // social
  friends: resource(() => api.listFriends(), none),
  'friend-requests': resource(
    () => api.listFriendRequests(),
    () => ({ incoming: [], outgoing: [] }),
  ),
  blocks: resource(() => api.listBlocks(), none),
  'social-preferences': resource(
    () => api.getSocialPreferences(),
    (): SocialPreferences => ({
      friend_request_policy: 'anyone',
      presence_visible: true,
      notifications_enabled: true,
      message_preview: true,
    }),
  ),

  // clubs, events, commerce
  clubs: resource(() => api.listAllClubs(), none),
  'club-detail': resource(([id]: [number]) => api.getClubDetail(id)),
  'club-rooms': resource(([clubId]: [number]) => api.listClubRooms(clubId), none),
  'club-pricing': resource(([id]: [number]) => api.getClubPricing(id)),
  'club-gatherings': resource(([clubId]: [number]) => api.listClubGatherings(clubId), none),
  'club-checkin': resource(([clubId]: [number]) => api.getCheckinStatus(clubId)),
  'club-checkin/reward': resource(([clubId, rewardId]: [clubId: number, rewardId: number]) =>
    api.getContentReward(clubId, rewardId),
  ),
  'club-campaigns': resource(
    ([clubId, page]: [clubId: number, page: number]) => api.listCampaignPage(clubId, page),
    noPage,
  ),
  'club-campaigns/all': resource(([clubId]: [number], signal) => api.listClubCampaigns(clubId, signal), none),
  events: resource(() => api.listEvents(), noEvents),
  'events/featured': resource(() => api.listFeaturedEvents(), noEvents),
  'event-detail': resource(([slug]: [string]) => api.getEvent(slug)),
  'event-bracket': resource(([slug]: [string]) => api.getEventBracket(slug)),
  'event-teams': resource(
    ([eventId]: [number]) => api.getEventTeams(eventId),
    () => ({ items: [], team_member_limit: 0, self_service_teams: false }),
  ),
  'my-registrations': resource(() => api.listMyRegistrations(), none),
  'ticket-status': resource((_none: [], signal) => api.playerBridgeTicketStatus(signal)),
  'ticket-ledger': resource(([page]: [number]) => api.playerListTicketLedger(page)),
  'ticket-batches': resource(([page]: [number]) => api.playerTicketBatches(page)),
  'referral-status': resource(() => api.getReferralStatus()),
  'referral-records': resource(([clubId, page]: [clubId: number, page: number]) =>
    api.playerMyReferrals(clubId, page),
  ),
  'referral-code': resource(([clubId]: [number]) => api.playerReferralCode(clubId)),

  // notices
  announcements: resource(
    ([game]: [string]) => api.listAnnouncements(game === 'all' ? undefined : game),
    none,
  ),
  'login-membership-rewards': resource(
    () => api.playerUnreadLoginMembershipRewards(),
    () => ({
      items: [],
      tickets: [],
      checkins: [],
    }),
  ),

  // help centre
  'help-search': resource(([words]: [string]) => api.getPublicHelpIndex(words)),
  'help-detail': resource(([slug]: [string]) => api.getPublicHelpArticle(slug)),
  'support-categories': resource(() => api.getHelpCategories(), none),
  'support-ticket': resource(([id]: [number]) => api.playerGetMyTicket(id)),
  'support-ticket-list': resource(() => api.playerListMyTickets()),
} satisfies Record<ResourceName, unknown>
