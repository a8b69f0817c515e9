import type {
  EventBracket,
  EventRegistrationRequest,
  EventTeam,
  EventTeamList,
  MatchResultRequest,
} from '@vostrala/api/records/events'
import type { RoomMatch } from '@vostrala/api/records/rooms'
import { communityApi, conversationApi } from './families'
import { defineMutation } from './mutation'

export async function listEvents({ featured }: { featured?: boolean } = {}) {
  const reply = await communityApi.listEvents({ page_size: 50, featured })
  const { items, registered_event_ids: registered, my_registrations: mine } = reply
  return { items: items ?? [], registered: registered ?? [], mine: mine ?? [] }
}
export const listFeaturedEvents = () => listEvents({ featured: true })
export const getEvent = (slug: string) => communityApi.getEvent(slug)

export async function getEventBracket(slug: string): Promise<EventBracket> {
  const { teams, stages, matches } = await communityApi.eventBracket(slug)
  return { teams: teams ?? [], stages: stages ?? [], matches: matches ?? [] }
}
export const listEventRoomMatches = async (eventId: number) =>
  (await conversationApi.listEventRoomMatches(eventId)).items ?? []

export const listMyRegistrations = async () => (await communityApi.myRegistrations()).items ?? []
export const getRegistrationDefaults = async () => (await communityApi.myRegistrations()).defaults

export const registerEvent = defineMutation({
  send: async ({ id, ...form }: { id: number } & Partial<EventRegistrationRequest>): Promise<void> => {
    await communityApi.registerEvent(id, {
      team_name: form.team_name ?? '',
      contact_qq: form.contact_qq ?? '',
      note: form.note ?? '',
      game_nickname: form.game_nickname ?? '',
      contact_phone: form.contact_phone ?? '',
      ...(form.team_id && { team_id: form.team_id, team_role: form.team_role ?? 'member' }),
    })
  },
  invalidates: ['events', 'event-detail', 'event-bracket', 'my-registrations', 'event-teams'],
})
export const cancelEventRegistration = defineMutation({
  send: async (eventId: number): Promise<void> => {
    await communityApi.cancelRegistration(eventId)
  },
  invalidates: ['events', 'event-detail', 'event-bracket', 'my-registrations'],
})

export async function getEventTeams(eventId: number): Promise<EventTeamList> {
  const reply = await communityApi.publicEventTeams(eventId)
  return {
    items: reply.items ?? [],
    team_member_limit: reply.team_member_limit ?? 0,
    self_service_teams: reply.self_service_teams ?? false,
  }
}

const changeTeams = <Args extends unknown[]>(send: (...args: Args) => Promise<unknown>) =>
  defineMutation({
    send: async (...args: Args): Promise<void> => {
      await send(...args)
    },
    invalidates: ['event-teams', 'event-bracket', 'my-registrations'],
  })
export const createEventTeam = changeTeams(
  ({ id, name, tag = '', about = '' }: { id: number; name: string; tag?: string; about?: string }) =>
    communityApi.createMyTeam(id, { name, tag, about }),
)
export const joinEventTeam = changeTeams(({ id, ...body }: { id: number; team_id: number; role?: string }) =>
  communityApi.joinTeam(id, body),
)
export const leaveEventTeam = changeTeams((eventId: number) => communityApi.leaveTeam(eventId))
export const updateEventTeam = changeTeams(
  ({ id, ...changes }: { id: number } & Partial<Pick<EventTeam, 'name' | 'tag' | 'about' | 'is_locked'>>) =>
    communityApi.updateMyTeam(id, changes),
)

export const matchLabel = (match: Pick<RoomMatch, 'stage_name' | 'home_name' | 'away_name'>) =>
  `${match.stage_name} · ${match.home_name || '待定'} vs ${match.away_name || '待定'}`

/** The match result form names its subject by the path that the server knows it by. */
const idOf = (path: string) => Number(path.split('/')[2])
export const matchResultsApi = {
  get: (path: string) => communityApi.listMyMatchResults(idOf(path)),
  post: (path: string, body: MatchResultRequest) => communityApi.submitMatchResult(idOf(path), body),
}
