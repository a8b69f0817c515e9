/*
 * Assembles the state of the whole platform in memory. `createWorld` first makes what several
 * parts need, namely the clock, the id counter, the people and their clubs, and then fills one
 * object with the seeded collections, the services for codes, logins and timers, and a few
 * lookups. Everything that gets this object works on the same arrays and maps, so a change made
 * through it is seen by all others.
 */
import type { FeatureFlags } from '@vostrala/api/records/session'
import type { Hub } from '../socket/hub'
import { createClock } from './clock'
import { seedCloudHosts } from './cloud'
import {
  seedCampaigns,
  seedCheckins,
  seedClubs,
  seedGatherings,
  seedMemberships,
  type Club,
  type Membership,
} from './clubs'
import { createCodes } from './codes'
import { seedGifts, seedTickets, type Order } from './commerce'
import { seedEvents, seedRegistrations } from './events'
import { seedGames, seedStickers } from './games'
import { playForMonths, seedLedger } from './ledger'
import { createLife } from './life'
import { createLogins } from './logins'
import { seedMatches, seedResults, seedTeams } from './matches'
import { seedMedals } from './medals'
import { demoAccounts, seedPeople, type User } from './people'
import { seedRegularMemberships, seedRegulars } from './regulars'
import { seedRooms } from './rooms'
import { seedSocial } from './social'
import { announcements, seedSupportTickets } from './support'
import { seedThreads } from './talks'

/**
 * These are the initial values. Each world gets its own copy in its settings, so switching a
 * feature there leaves this constant unchanged.
 */
const features: FeatureFlags = {
  account_recovery: true,
  sms: true,
  email: true,
  realname: true,
  invoices: false,
  cloud_hosts: true,
  oauth: true,
  payments: true,
  ticket_purchase: true,
  ticket_usage: true,
  club_checkins: true,
  club_gatherings: true,
  club_service_ai: true,
  club_referrals: true,
  account_changes: true,
  totp_binding: true,
  reputation: true,
  registration: true,
}

/** All data of the platform. It starts with the demo data, and is lost when the server ends. */
export function createWorld(hub: Hub, log: (line: string) => void, lively: boolean, relay: string) {
  // All seeds and services share this one clock, so their times are comparable.
  const clock = createClock()
  // The first new id is 100001, well above seeded ids such as 7001 for a ticket batch or 8300 for
  // a change of points. The seeding of threads already draws from this counter.
  let lastId = 100_000
  const nextId = () => ++lastId
  const medals = seedMedals()
  const people = seedPeople(clock, medals)
  const regulars = seedRegulars(clock, medals)
  // The map holds the same objects as the two lists. If an id occurred twice, the later entry
  // would win, so a regular would replace a person.
  const users = new Map([...people, ...regulars].map((user) => [user.id, user]))
  // Changes the first person in place, which also shows in `users`. The list of people must not be
  // empty.
  playForMonths(people[0]!, clock)
  const clubs = seedClubs(clock)
  // Only the people are listed here. The regulars are left out, and get their memberships from a
  // function of their own.
  const ids = people.map((user) => user.id)
  const memberships = [...seedMemberships(clock, ids), ...seedRegularMemberships(clock, regulars)]
  // Called once and split into two collections below, so that batches and entries come from the
  // same run.
  const tickets = seedTickets(clock)
  const accounts = demoAccounts(people)

  return {
    hub,
    log,
    clock,
    nextId,
    life: createLife(lively, log),
    logins: createLogins(clock),
    codes: createCodes(clock, accounts, log),
    /** The address of the relay, which all networks share. */
    relay,
    settings: {
      lively,
      captcha: false,
      refuseSockets: false,
      realname: 'two-factor' as 'two-factor' | 'face',
      features: { ...features },
    },

    users,
    accounts,
    medals,
    ledger: seedLedger(clock),
    social: seedSocial(clock),
    clubs,
    memberships,
    gatherings: seedGatherings(clock),
    campaigns: seedCampaigns(clock),
    checkins: seedCheckins(clock),
    events: seedEvents(clock),
    teams: seedTeams(),
    registrations: seedRegistrations(),
    matches: seedMatches(clock),
    results: seedResults(),
    rooms: new Map(seedRooms(clock).map((room) => [room.id, room])),
    threads: new Map(seedThreads(clock, nextId, ids).map((thread) => [thread.id, thread])),
    cloudHosts: seedCloudHosts(clock),
    orders: new Map<string, Order>(),
    ticketBatches: tickets.batches,
    ticketEntries: tickets.entries,
    gifts: seedGifts(clock),
    games: seedGames(),
    stickers: seedStickers(),
    supportTickets: seedSupportTickets(clock),
    announcements: [...announcements],

    user: (id: number | null): User | undefined => (id === null ? undefined : users.get(id)),
    // The lookups search the arrays created above, not the properties of the returned object. Add
    // and remove entries in place: if `world.clubs` were replaced by a new array, `club` and
    // `isStaff` would still search the old one.
    club: (id: number | null): Club | undefined => clubs.find((club) => club.id === id),
    membership: (userId: number, clubId: number): Membership | undefined =>
      memberships.find((entry) => entry.user_id === userId && entry.club_id === clubId),
    // Staff are the agents and stewards of that very club. The result is false if the id is null
    // or no club has it.
    isStaff(userId: number, clubId: number | null): boolean {
      const club = clubs.find((entry) => entry.id === clubId)
      return !!club && (club.agents.includes(userId) || club.stewards.includes(userId))
    },
  }
}

/**
 * Derived from the returned object, so a property added there is part of the type at once.
 */
export type World = ReturnType<typeof createWorld>
