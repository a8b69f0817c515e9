/*
 * Checks that lost answers about voice, matches, teams and cloud hosts are recovered without extra
 * requests. The table runs through `lose`, with the room, its teams or the cloud hosts as the
 * place to look. Match recordings are tested apart, because there the same request is repeated
 * until it gets an answer.
 */
import { expect, test } from 'vitest'
import { api } from '.'
import { useLostAnswers } from './lost-answers.fixture'

const { served, lost, lose } = useLostAnswers()

const member = (voice_muted: boolean) => ({ id: 3, members: [{ user_id: 8, voice_muted }] })
/**
 * `voice_allow_unmute` is already true before the change, so only `voice_mute_all` can prove it.
 */
const policy = (voice_mute_all: boolean) => ({ id: 3, voice_mute_all, voice_allow_unmute: true })
const playing = (match?: object) => ({ id: 3, current_match: match })
const bound = (host?: object) => ({ id: 3, cloud_host: host })
/**
 * For a new team, the call passes the known team 5, and player 8 then turns up in team 6. Team 0
 * is a valid result too, so it must not be taken for a missing value.
 */
const teamOf8 = (team_id: number) => ({ revision: 1, memberships: [{ user_id: 8, team_id }] })
/**
 * A new host is recognised by an id that the caller didn't pass as known: with 1 known, the list
 * 2, 1 reveals host 2.
 */
const hosts = (...ids: number[]) => ({ items: ids.map((id) => ({ id })) })

const ROOM = 'GET /rooms/3'
const TEAMS = 'GET /rooms/3/teams'
const HOSTS = 'GET /cloud-hosts'

test.each<[string, () => Promise<unknown>, string, string, object, object]>([
  [
    'mute',
    () => api.muteRoomMember(3, 8, true),
    'POST /rooms/3/voice/mute',
    ROOM,
    member(false),
    member(true),
  ],
  [
    'voice policy',
    () => api.setRoomVoicePolicy(3, { mute_all: true, allow_unmute: true }),
    'POST /rooms/3/voice/policy',
    ROOM,
    policy(false),
    policy(true),
  ],
  ['match', () => api.setRoomMatch(3, 9), 'PUT /rooms/3/match', ROOM, playing(), playing({ id: 9 })],
  [
    'change of teams',
    () => api.setRoomMemberTeam(3, 8, 0),
    'PUT /rooms/3/members/8/team',
    TEAMS,
    teamOf8(5),
    teamOf8(0),
  ],
  ['new team', () => api.createRoomTeam(3, 8, [5]), 'POST /rooms/3/teams', TEAMS, teamOf8(5), teamOf8(6)],
  [
    'new host',
    () => api.createCloudHost({ egg_type_id: 1, room_id: 3 }, [1]),
    'POST /cloud-hosts',
    HOSTS,
    hosts(1),
    hosts(2, 1),
  ],
  ['deleted host', () => api.deleteCloudHost(1), 'DELETE /cloud-hosts/1', HOSTS, hosts(2, 1), hosts(2)],
  [
    'chosen host',
    () => api.setRoomCloudHost(3, 1),
    'POST /rooms/3/cloud-host',
    ROOM,
    bound(),
    bound({ id: 1 }),
  ],
])('a %s whose answer got lost is looked for', async (_case, change, route, look, before, after) => {
  await lose(change, route, look, before, after)
  // `lose` calls the change twice, so two requests mean one per call. A third would be a hidden
  // repeat, which could create a second host or team.
  expect(served.sent(route)).toHaveLength(2)
})

test('a recording is found by asking for it again, and the end of one is said until it is heard', async () => {
  const publisher = { publisher_id: 4, grant: { url: '', token: '' } }
  // Both routes draw from this one queue, so the order matters: start is lost, then answered, and
  // stop is lost, then answered.
  const replies = [lost(), Response.json(publisher), lost(), Response.json({})]
  served.answers['POST /matches/9/media/start'] = served.answers['POST /media/publishers/4/stop'] = () =>
    replies.shift()
  expect(await api.startMatchMedia(9, false)).toEqual(publisher)
  await api.stopMatchMedia(4)
  // An empty queue shows that `stopMatchMedia` had sent its second request before it resolved.
  expect(replies).toEqual([])
})
