import { endpoints, type ApiAdapter } from './endpoints'
import type * as Clubs from './records/clubs'
import type * as Events from './records/events'
import type * as Growth from './records/growth'
import type { Items, Page, Sent } from './records/page'
import type * as Rooms from './records/rooms'
import type * as Social from './records/social'
import type { Announcement } from './records/support'

type Paging = { page?: number; page_size?: number }
type MatchQuery = { game?: string; tags?: string; club_id?: number | null }

export function createCommunityApi(send: ApiAdapter) {
  const { get, post, put, patch, del } = endpoints(send)
  return {
    listClubs: get<[query?: Paging & { keyword?: string }], Sent<Page<Sent<Clubs.Club>>>>('/clubs'),
    getClub: get<[id: number], { club: Sent<Clubs.Club> }>('/clubs/{id}'),
    listMyClubApplications: get<[], Items<Clubs.ClubApplication>>('/club-applications'),
    createClubApplication: post<[body: Clubs.ClubApplicationRequest], Clubs.ClubApplication>(
      '/club-applications',
    ),
    listEvents: get<
      [query?: { page_size?: number; featured?: boolean; club_id?: number | null }],
      Events.EventListReply
    >('/events'),
    getEvent: get<[slug: string], Events.Event>('/events/{slug}'),
    eventBracket: get<[slug: string], Partial<Events.EventBracket>>('/events/{slug}/bracket'),
    myRegistrations: get<[], Events.RegistrationsReply>('/my/registrations'),
    submitMatchResult: post<[id: number, body: Events.MatchResultRequest], unknown>(
      '/matches/{id}/results',
      'slow',
    ),
    listMyMatchResults: get<[id: number], Items<Events.MatchResultEntry>>('/events/{id}/my-results'),
    myAttendance: get<[], unknown>('/me/attendance'),
    registerEvent: post<[id: number, body: Events.EventRegistrationRequest], unknown>(
      '/events/{id}/register',
    ),
    cancelRegistration: post<[id: number], unknown>('/events/{id}/cancel-registration'),
    publicEventTeams: get<[id: number], Partial<Events.EventTeamList>>('/events/{id}/teams'),
    createMyTeam: post<[id: number, body: { name: string; tag: string; about: string }], unknown>(
      '/events/{id}/my-team',
    ),
    updateMyTeam: patch<[id: number, body: Partial<Events.EventTeam>], unknown>('/events/{id}/my-team'),
    joinTeam: post<[id: number, body: { team_id: number; role?: string }], unknown>('/events/{id}/join-team'),
    leaveTeam: post<[id: number], unknown>('/events/{id}/leave-team'),
    listAnnouncements: get<[query?: { game?: string }], Items<Announcement> & { unread?: number }>(
      '/announcements',
    ),
    readAnnouncement: post<[id: number], unknown>('/announcements/{id}/read'),
    myGrowth: get<[], Sent<Growth.Growth>>('/me/growth'),
    myExpLedger: get<[query?: Paging & { game?: string }], Items<Growth.ExpLedgerEntry>>('/me/exp-ledger'),
    myMedals: get<[], unknown>('/me/medals'),
    setMedalDisplay: put<
      [game: string, body: { normal_medal_id: number | null; honor_medal_ids: number[] }],
      Items<Growth.MedalDisplay>
    >('/me/medal-displays/{game}'),
    listMedals: get<[query?: object], Items<Growth.Medal>>('/medals'),
    leaderboard: get<[query?: Growth.LeaderboardQuery], Sent<Growth.LeaderboardPage>>('/leaderboard'),
    getPlayer: get<[id: number], Sent<Social.PlayerCard>>('/players/{id}'),
    listPeople: get<[query?: { ids?: string }], unknown>('/users'),
    playerRatings: get<
      [id: number, query?: Paging],
      Pick<Social.PlayerRatings, 'summary'> & Partial<Social.PlayerRatings>
    >('/players/{id}/ratings'),
    listBlocks: get<[], Items<Social.BlockEntry>>('/me/blocks'),
    addBlock: post<[body: { user_id: number; reason: string }], Items<Social.BlockEntry>>('/me/blocks'),
    removeBlock: del<[userID: number], unknown>('/me/blocks/{userID}'),
    listFriends: get<[], Items<Social.Friend>>('/friends'),
    findPlayerByPassport: get<[passportID: string], Social.PlayerLookup>('/players/by-passport/{passportID}'),
    listFriendRequests: get<[], Partial<Social.FriendRequests>>('/friends/requests'),
    createFriendRequest: post<[body: { user_id: number; message: string; source: string }], unknown>(
      '/friends/requests',
    ),
    acceptFriendRequest: post<[id: number], unknown>('/friends/requests/{id}/accept'),
    rejectFriendRequest: post<[id: number], unknown>('/friends/requests/{id}/reject'),
    cancelFriendRequest: post<[id: number], unknown>('/friends/requests/{id}/cancel'),
    setFriendRemark: patch<[userID: number, body: { remark?: string; group_name?: string | null }], unknown>(
      '/friends/{userID}',
    ),
    deleteFriend: del<[userID: number], unknown>('/friends/{userID}'),
    getSocialPreferences: get<[], Social.SocialPreferences>('/social/preferences'),
    updateSocialPreferences: patch<[body: Partial<Social.SocialPreferences>], Social.SocialPreferences>(
      '/social/preferences',
    ),
    matchRooms: get<[query?: MatchQuery], Items<Sent<Rooms.QuickMatchRoom>>>('/rooms/match'),
    pendingRatings: get<[query?: { auto_prompt?: boolean }], Items<Rooms.PendingRating>>(
      '/rooms/pending-ratings',
    ),
    setRoomTags: post<[id: number, body: { tags: string[] }], { tags?: string[] }>('/rooms/{id}/tags'),
    rateRoom: post<[id: number, body: Rooms.RoomRatingRequest], Rooms.RoomRating>('/rooms/{id}/rate'),
  }
}
