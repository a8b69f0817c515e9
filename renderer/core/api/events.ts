import type {
  EventBracket,
  EventRegistrationRequest,
  EventTeam,
  EventTeamList,
  MatchResultRequest,
} from '@vostrala/api/records/events'
import type { RoomMatch } from '@vostrala/api/records/rooms'
import { communityApi, conversationApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened } from './mutation'

export async function listEvents({ featured }: { featured?: boolean } = {}) {
  const reply = await communityApi.listEvents({ page_size: 50, featured })
  const { items, registered_event_ids: registered, my_registrations: mine } = reply
  return { items: items ?? [], registered: registered ?? [], mine: mine ?? [] }
}
export const listFeaturedEvents = () => listEvents({ featured: true })
export const getEvent = (slug: string) => communityApi.getEvent(slug)

export async function getEventBracket(slug: string): Promise<EventBracket> {
  return withLists(await communityApi.eventBracket(slug), 'teams', 'stages', 'matches')
}
export const listEventRoomMatches = async (eventId: number) =>
  (await conversationApi.listEventRoomMatches(eventId)).items ?? []

export const listMyRegistrations = async () => (await communityApi.myRegistrations()).items ?? []
export const getRegistrationDefaults = async () => (await communityApi.myRegistrations()).defaults

/** Returns the user's registration for an event. After a lost answer, it shows whether a change was made. */
const placeIn = async (eventId: number) =>
  (await listMyRegistrations()).find(({ event_id }) => event_id === eventId)

const signUpResources = [
  'events',
  'event-detail',
  'event-bracket',
  'my-registrations',
  'event-teams',
] as const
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
  invalidates: signUpResources,
  effect: async ({ id }) => happened((await placeIn(id)) !== undefined),
})
export const cancelEventRegistration = defineMutation({
  send: async (eventId: number): Promise<void> => {
    await communityApi.cancelRegistration(eventId)
  },
  invalidates: signUpResources,
  effect: async (eventId) => happened((await placeIn(eventId)) === undefined),
})

export async function getEventTeams(eventId: number): Promise<EventTeamList> {
  const reply = await communityApi.publicEventTeams(eventId)
  return {
    items: reply.items ?? [],
    team_member_limit: reply.team_member_limit ?? 0,
    self_service_teams: reply.self_service_teams ?? false,
  }
}

const changeTeams = <Args extends unknown[]>(
  send: (...args: Args) => Promise<unknown>,
  isDone: (...args: Args) => Promise<boolean>,
) =>
  defineMutation({
    send: async (...args: Args): Promise<void> => {
      await send(...args)
    },
    invalidates: ['event-teams', 'event-bracket', 'my-registrations'],
    effect: async (...args) => happened(await isDone(...args)),
  })
export const createEventTeam = changeTeams(
  ({ id, name, tag = '', about = '' }: { id: number; name: string; tag?: string; about?: string }) =>
    communityApi.createMyTeam(id, { name, tag, about }),
  async ({ id }) => (await placeIn(id))?.role === 'captain',
)
export const joinEventTeam = changeTeams(
  ({ id, ...body }: { id: number; team_id: number; role?: string }) => communityApi.joinTeam(id, body),
  async ({ id, team_id }) => (await placeIn(id))?.team_id === team_id,
)
export const leaveEventTeam = changeTeams(
  (eventId: number) => communityApi.leaveTeam(eventId),
  async (eventId) => !(await placeIn(eventId))?.team_id,
)

type TeamChanges = Partial<Pick<EventTeam, 'name' | 'tag' | 'about' | 'is_locked'>>
export const updateEventTeam = changeTeams(
  ({ id, ...changes }: { id: number } & TeamChanges) => communityApi.updateMyTeam(id, changes),
  async ({ id, ...changes }) => {
    const [place, { items }] = await Promise.all([placeIn(id), getEventTeams(id)])
    const team = items.find((entry) => entry.id === place?.team_id)
    const fields = Object.keys(changes) as (keyof TeamChanges)[]
    return fields.every((field) => team?.[field] === changes[field])
  },
)

export const matchLabel = (match: Pick<RoomMatch, 'stage_name' | 'home_name' | 'away_name'>) =>
  `${match.stage_name} · ${match.home_name || '待定'} vs ${match.away_name || '待定'}`

/** Returns the id in the path of a request. The form for match results passes such a path and no id. */
const idOf = (path: string) => Number(path.split('/')[2])
export const matchResultsApi = {
  get: async (path: string) => withLists(await communityApi.listMyMatchResults(idOf(path)), 'items'),
  post: (path: string, body: MatchResultRequest) => communityApi.submitMatchResult(idOf(path), body),
}
