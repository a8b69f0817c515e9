/*
 * Checks that changes to events, teams, gatherings and rewards are told by the server's state when
 * their answers get lost. A table row names the route of the change, the route to look at, and the
 * state there before and after. `lose` expects a failure while the old state stays, then switches
 * to the new one as the change arrives. The result is compared with the last value of the row, or
 * with undefined if there is none.
 */
import { expect, test } from 'vitest'
import { api } from '.'
import { useLostAnswers } from './lost-answers.fixture'

const { served, lose } = useLostAnswers()

/**
 * Without an argument the list is empty, so the user isn't signed up, while `place({})` is a
 * sign-up without a team. The row for a new team starts with a `team_name` but no `team_id`, so
 * the name alone must not count as a team.
 */
const place = (fields?: object) => ({ items: fields ? [{ event_id: 5, ...fields }] : [] })
const team = (fields: object) => ({ items: [{ id: 2, name: '红', is_locked: false, ...fields }] })
/**
 * The row about leaving ends with an empty list and not with `joined_by_me: false`, so a gathering
 * that is gone must count as left.
 */
const gathering = (joined_by_me: boolean) => ({ items: [{ id: 9, joined_by_me }] })
/**
 * Gift 1 is in the list before and after. The proof is that gift 2 is missing, not that the list
 * is empty.
 */
const gifts = (...items: object[]) => ({ items: [{ id: 1 }, ...items] })
/**
 * Its row first shows the same application as rejected, and the call must fail then. A matching
 * club name is therefore not enough.
 */
const application = { id: 4, club_name: '萤火', status: 'pending' }
const referral = { club: { id: 1 } }

const MINE = 'GET /my/registrations'
const TEAMS = 'GET /events/5/teams'
const REWARD = '/clubs/1/checkin/rewards/3'
const body = { club_name: '萤火', contact: '', reason: '' }

test.each<[string, () => Promise<unknown>, string, string, object, object, unknown?]>([
  ['sign-up', () => api.registerEvent({ id: 5 }), 'POST /events/5/register', MINE, place(), place({})],
  [
    'cancelled sign-up',
    () => api.cancelEventRegistration(5),
    'POST /events/5/cancel-registration',
    MINE,
    place({}),
    place(),
  ],
  [
    'new team',
    () => api.createEventTeam({ id: 5, name: '红' }),
    'POST /events/5/my-team',
    MINE,
    place({ team_name: '红' }),
    place({ team_id: 2, role: 'captain' }),
  ],
  [
    'place in a team',
    () => api.joinEventTeam({ id: 5, team_id: 2 }),
    'POST /events/5/join-team',
    MINE,
    place({ team_id: null }),
    place({ team_id: 2 }),
  ],
  [
    'team that was left',
    () => api.leaveEventTeam(5),
    'POST /events/5/leave-team',
    MINE,
    place({ team_id: 2 }),
    place({ team_id: null }),
  ],
  [
    'locked team',
    () => api.updateEventTeam({ id: 5, is_locked: true }),
    'PATCH /events/5/my-team',
    TEAMS,
    team({}),
    team({ is_locked: true }),
  ],
  [
    'place in a gathering',
    () => api.joinClubGathering({ clubId: 1, gatheringId: 9 }),
    'POST /clubs/1/gatherings/9/join',
    'GET /clubs/1/gatherings',
    gathering(false),
    gathering(true),
  ],
  [
    'gathering that its last player left',
    () => api.leaveClubGathering({ clubId: 1, gatheringId: 9 }),
    'POST /clubs/1/gatherings/9/leave',
    'GET /clubs/1/gatherings',
    gathering(true),
    { items: [] },
  ],
  [
    'club application',
    () => api.createClubApplication(body),
    'POST /club-applications',
    'GET /club-applications',
    { items: [{ ...application, status: 'rejected' }] },
    { items: [application] },
    application,
  ],
  [
    "friend's code",
    () => api.playerReferralBind({ code: 'A', policy_version: 1 }),
    'POST /me/referrals/bind',
    'GET /me/referrals/status',
    { referral: null },
    { referral },
    { referral },
  ],
  [
    'gift that was seen',
    () => api.playerAcknowledgeLoginMembershipRewards({ ids: [2] }),
    'POST /me/login-membership-rewards/ack',
    'GET /me/login-membership-rewards',
    gifts({ id: 2 }),
    gifts(),
  ],
  [
    'check-in reward that was held back',
    () => api.claimCheckinRewards(1),
    'POST /clubs/1/checkin/claim',
    'GET /clubs/1/checkin',
    { pending_voucher_rewards: 1 },
    { pending_voucher_rewards: 0 },
  ],
  [
    'prize',
    () => api.claimContentReward(1, 3),
    `POST ${REWARD}/claim`,
    `GET ${REWARD}`,
    { reward: { state: 'pending' } },
    { reward: { state: 'issued' } },
    { reward: { state: 'issued' }, messages: [] },
  ],
])('a %s is told by what the server has, when the answer got lost', async (...row) => {
  const [, change, route, look, before, after, answer] = row
  // Set before `lose`, which replaces it in the rows that look at `MINE`. In the others, such as
  // the locked team, the user's registration stays readable with team 2.
  served.answers[MINE] = () => place({ team_id: 2 })
  expect(await lose(change, route, look, before, after)).toEqual(answer)
})
