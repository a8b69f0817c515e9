/*
 * Serves events with their pictures and attachments, takes and cancels sign-ups, and pushes
 * reminders before an event starts. `world.registrations` is the shared state behind it: the
 * counts, the capacity check, the teams and the reminders all read it. `createEvents` first builds
 * the lookups, then passes them to `teamRoutes` and `matchRoutes`, and uses the `enterTeam` and
 * `joinable` it gets back when somebody signs up or cancels. A timer compares the clock with the
 * start times, and the returned `remind` sends the same push on demand.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type * as Records from '@vostrala/api/records/events'
import { Reply, type Call } from '../http/call'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { DAY, HOUR, MINUTE } from '../world/clock'
import { eventAssets } from '../world/event-texts'
import type { GameEvent, Registration } from '../world/events'
import type { User } from '../world/people'
import { matchRoutes } from './event-matches'
import { teamRoutes } from './event-teams'

const pictures = path.join(import.meta.dirname, '../pictures/events')

async function picture(name: string) {
  // The name comes from the request and becomes part of a file path. Without dots and slashes it
  // can't point outside the folder, so this test must stay ahead of `path.join`.
  if (!/^[\w-]+$/.test(name)) refuse(404, 'not_found', '图片不存在')
  // A failed read, whatever the reason, becomes null and ends in the same 404 as a bad name.
  const bytes = await readFile(path.join(pictures, `${name}.webp`)).catch(() => null)
  return new Reply(200, { 'Content-Type': 'image/webp' }, bytes ?? refuse(404, 'not_found', '图片不存在'))
}

/** How long before its start an event's players are reminded. */
const reminders = [
  { kind: 'day', lead: DAY },
  { kind: 'hour', lead: HOUR },
] as const

/** Events and the sign-up for them. Teams, matches and results have their own files. */
export function createEvents(world: World, api: Routes, site: Routes) {
  const byId = (call: Call) =>
    world.events.find((event) => event.id === call.id()) ?? refuse(404, 'event_not_found', '活动不存在')
  const bySlug = (call: Call) =>
    world.events.find((event) => event.slug === call.param('slug')) ??
    refuse(404, 'event_not_found', '活动不存在')
  // Finds at most one entry, because registering refuses a second one for the same event and user.
  const entryOf = (event: GameEvent, user: User) =>
    world.registrations.find((entry) => entry.event_id === event.id && entry.user_id === user.id)
  const registered = (event: GameEvent, user: User) =>
    entryOf(event, user) ?? refuse(400, 'not_registered', '请先报名')

  // Pending entries count as well. With 3 entries in the world and `others_registered` at 20, the
  // result is 23.
  const countOf = ({ id, others_registered }: GameEvent) =>
    world.registrations.filter((entry) => entry.event_id === id).length + others_registered

  const view = (event: GameEvent): Records.Event => ({
    ...event,
    club_name: world.club(event.club_id)?.name ?? '',
    registration_count: countOf(event),
  })

  // Leaves out the contact details. The team's current name wins; the name stored in the entry
  // serves players without a team record, who may have typed one.
  const registrationView = (entry: Registration): Records.EventRegistration => ({
    event_id: entry.event_id,
    status: entry.status,
    team_id: entry.team_id,
    team_name: world.teams.find((team) => team.id === entry.team_id)?.name ?? entry.team_name,
    role: entry.role,
    panel_url: entry.panel_url,
  })

  api.signedIn('GET /events', (call, user) => {
    // A missing, zero or non-numeric `club_id` becomes null, which means events of every club.
    const club = Number(call.query.get('club_id')) || null
    // Not narrowed by the filters or the paging below, so a client learns of sign-ups for events
    // that aren't in this reply.
    const mine = world.registrations.filter((entry) => entry.user_id === user.id)
    const found = world.events.filter(
      (event) =>
        (!club || event.club_id === club) && (call.query.get('featured') !== 'true' || event.featured),
    )
    return {
      ...call.page(found.map(view), 50),
      registered_event_ids: mine.map((entry) => entry.event_id),
      my_registrations: mine.map(registrationView),
    }
  })

  api.signedIn('GET /events/{slug}', (call) => view(bySlug(call)))

  // Open to everybody, because the requests for a document's pictures and downloads don't include the login.
  api.open('GET /public/events/{slug}/assets/{asset}', (call) => {
    const asset = eventAssets[call.param('asset')]
    // Also catches an unknown asset, whose slug is undefined. An asset is served only under the
    // event it belongs to.
    if (asset?.slug !== call.param('slug')) refuse(404, 'asset_not_found', '附件不存在')
    if (asset.picture) return picture(asset.picture)
    // A header can't carry Chinese characters as they are, so the file name is percent-encoded in
    // the `filename*` form.
    const headers = {
      'Content-Type': 'text/plain; charset=utf-8',
      'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(asset.name)}`,
    }
    return new Reply(200, headers, asset.text)
  })
  site.open('GET /media/events/{name}.webp', (call) => picture(call.param('name')))

  api.signedIn('GET /my/registrations', (_call, user): Records.RegistrationsReply => {
    const mine = world.registrations.filter((entry) => entry.user_id === user.id)
    // New entries are pushed to the end, so the last one is the latest sign-up and the best source
    // for the form's defaults.
    const last = mine.at(-1)
    return {
      items: mine.map(registrationView),
      defaults: {
        team_name: last?.team_name ?? '',
        contact_qq: last?.contact_qq ?? '',
        contact_phone: user.phone ?? '',
        game_nicknames: mine.map((entry) => ({
          game: world.events.find((event) => event.id === entry.event_id)?.game ?? '',
          game_nickname: entry.game_nickname,
        })),
      },
    }
  })

  /** Whether users can sign up for the event now. A missing start or end of the sign-up time is no limit. */
  function isOpen({ status, ends_at, enroll_starts_at, enroll_ends_at }: GameEvent) {
    // ISO times in the same format and time zone sort as text, so no parsing is needed. Starts are
    // inclusive and ends are not: with `enroll_ends_at` at 12:00:00.000, a request at exactly that
    // time is too late.
    const now = world.clock.iso()
    return (
      status !== 'ended' &&
      now < ends_at &&
      (!enroll_starts_at || enroll_starts_at <= now) &&
      (!enroll_ends_at || now < enroll_ends_at)
    )
  }

  // Has to come after `byId` and `registered`, which are constants and have no value before their
  // own lines. `isOpen` is a function declaration and could stand anywhere.
  const { enterTeam, joinable } = teamRoutes(world, api, { byId, registered, isOpen })
  const { review } = matchRoutes(world, api, { bySlug, byId, registered })

  api.signedIn('POST /events/{id}/register', (call, user) => {
    const event = byId(call)
    if (!isOpen(event)) refuse(400, 'enrolment_closed', '现在不能报名')
    if (entryOf(event, user)) refuse(400, 'already_registered', '你已经报过名了')
    if (!call.text('game_nickname')) refuseField('game_nickname', '请填写游戏昵称')
    if (!/^\d{5,12}$/.test(call.text('contact_qq'))) refuseField('contact_qq', 'QQ 号是 5 到 12 位数字')
    // The group is optional, so an empty phone number passes, unlike an empty QQ number above.
    if (!/^(1\d{10})?$/.test(call.text('contact_phone')))
      refuseField('contact_phone', '联系电话需为 11 位手机号')
    if (call.text('note').length > 200) refuseField('note', '备注最多 200 个字')
    const teamId = call.number('team_id')
    // Checked before the entry is stored: a full or locked team refuses the whole request and
    // leaves no sign-up without the wanted team.
    const team = teamId === null ? null : joinable(event, teamId)
    // The count is taken before this entry is added. With a capacity of 16, the sixteenth sign-up
    // sees 15 and is confirmed, and the next sees 16 and is pending. A capacity of 0 is no limit.
    const entry: Registration = {
      event_id: event.id,
      user_id: user.id,
      // When all places are taken, the organiser decides about each sign-up.
      status: event.capacity > 0 && countOf(event) >= event.capacity ? 'pending' : 'confirmed',
      team_id: null,
      team_name: call.text('team_name'),
      panel_url: '',
      contact_qq: call.text('contact_qq'),
      contact_phone: call.text('contact_phone'),
      game_nickname: call.text('game_nickname'),
    }
    world.registrations.push(entry)
    // Replaces the typed `team_name` with the name of the team joined.
    if (team) enterTeam(entry, team, call.text('team_role'))
    return {}
  })

  api.signedIn('POST /events/{id}/cancel-registration', (call, user) => {
    const event = byId(call)
    const entry = registered(event, user)
    if (event.status === 'ended' || event.ends_at <= world.clock.iso())
      refuse(400, 'event_ended', '活动已经结束')
    if (entry.status === 'checked_in') refuse(400, 'checked_in', '已经签到，不能取消报名')
    // Leaving the team hands on the captaincy or removes an empty team. Deleting just the entry
    // would skip that.
    enterTeam(entry, null)
    world.registrations.splice(world.registrations.indexOf(entry), 1)
    return {}
  })

  function remind(event: GameEvent, kind: 'day' | 'hour' = 'hour') {
    const { id, slug, title, starts_at } = event
    for (const { event_id, user_id } of world.registrations)
      if (event_id === id)
        world.hub.push(user_id, { type: 'push.event.reminder', event_id: id, slug, title, starts_at, kind })
  }

  // The time of the last look. It starts at the present, so reminders that were due before the
  // server started aren't sent.
  let looked = world.clock.now()
  world.life.nowAndThen(10_000, MINUTE / 2, () => {
    const now = world.clock.now()
    for (const event of world.events)
      for (const { kind, lead } of reminders) {
        // A reminder is sent in the one pass whose span contains its due time. For a start at
        // 20:00 the hour reminder is due at 19:00: if the passes run at 18:59:50 and 19:00:20, the
        // second sends it and later ones don't.
        const due = Date.parse(event.starts_at) - lead
        if (looked < due && due <= now) remind(event, kind)
      }
    // Moved on only after the loop, so that all events are compared with the same span.
    looked = now
  })

  return {
    /** Reminds the event's players that it is about to start, whatever the time is. */
    remind(slug: string, kind?: 'day' | 'hour') {
      const event = world.events.find((entry) => entry.slug === slug)
      if (event) remind(event, kind)
    },
    review,
  }
}

export type Events = ReturnType<typeof createEvents>
