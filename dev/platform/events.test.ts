/*
 * Tests events from end to end: signing up and teams, match results, event assets and reminders.
 * Each test talks to a running platform as two entered accounts, and uses `platform.controls` for
 * what no player can do, such as approving a result.
 */
import type { EventBracket, EventListReply, RegistrationsReply } from '@vostrala/api/records/events'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { connect, enter } from './client'
import { startPlatform, type Platform } from './index'

/**
 * Ids of events and matches that the platform already has when it starts, so they must match its
 * initial data.
 */
const [CUP, LEAGUE, SEMIFINAL, FINAL] = [501, 502, 802, 803]

let platform: Platform
let one: Awaited<ReturnType<typeof enter>>
let other: typeof one
// A new platform for each test keeps registrations and results from leaking into the next one.
beforeEach(async () => {
  platform = await startPlatform()
  one = await enter(platform, platform.accounts[0]!)
  other = await enter(platform, platform.accounts[1]!)
})
afterEach(() => platform.stop())

/**
 * Reduces an answer to one word, so that a test can compare success and refusals alike.
 */
const code = async (answer: Promise<{ status: number; body: Record<string, unknown> }>) => {
  const { status, body } = await answer
  return status === 200 ? 'ok' : (body.error as { code: string }).code
}

test('two players sign up, and the second joins the team of the first', async () => {
  const form = { contact_qq: '123456', game_nickname: '小满', contact_phone: '', note: '', team_name: '' }
  // A team needs a registration first, so the same call fails here and works after the loop below.
  expect(await code(one.call(`POST /events/${CUP}/my-team`, { name: '雪人' }))).toBe('not_registered')
  for (const { call } of [one, other])
    expect(await code(call(`POST /events/${CUP}/register`, form))).toBe('ok')
  const { id } = (await one.call<{ id: number }>(`POST /events/${CUP}/my-team`, { name: '雪人' })).body
  expect(await code(other.call(`POST /events/${CUP}/join-team`, { team_id: id, role: 'member' }))).toBe('ok')

  // The captain leaves, and the remaining member must take over the role.
  await one.call(`POST /events/${CUP}/leave-team`, {})
  const { items } = (await other.call<RegistrationsReply>('GET /my/registrations')).body
  expect(items?.at(-1)).toMatchObject({ team_name: '雪人', role: 'captain', status: 'confirmed' })
})

test('a reported result counts once it is approved, and moves the winner on', async () => {
  const report = (part = {}) =>
    one.call(`POST /matches/${SEMIFINAL}/results`, { home_score: 2, away_score: 1, ...part })
  // 2 to 2 is refused because this match needs a winner. The next report is refused for its
  // evidence, an HTML data URL, though its score is fine.
  expect(await code(report({ away_score: 2 }))).toBe('invalid_argument')
  expect(await code(report({ evidence: 'data:text/html;base64,PA==' }))).toBe('invalid_argument')
  expect(await code(report())).toBe('ok')
  // The opposing report doesn't replace the first one while that is waiting for approval.
  expect(await code(other.call(`POST /matches/${SEMIFINAL}/results`, { home_score: 0, away_score: 2 }))).toBe(
    'result_pending',
  )

  const winner = async () => {
    const { body } = await one.call<EventBracket>('GET /events/isles-night-league/bracket')
    return body.matches.find(({ id }) => id === FINAL)?.home_name
  }
  // Checked before the approval as well, to show that a report alone doesn't move anyone to the
  // final.
  expect(await winner()).toBe('')
  platform.controls.events.review(SEMIFINAL, true)
  expect(await winner()).toBe('晚风车队')
})

test('every picture and download that an event names is there', async () => {
  const { items } = (await one.call<EventListReply>('GET /events')).body
  const texts = JSON.stringify(items)
  // Finds the ids in the serialized list, however deeply they are nested. All of them are
  // requested under the same event, so an asset of any other event would have to be found there
  // too.
  const assets = [...texts.matchAll(/"assetId":"([^"]+)"/g)].map(
    ([, id]) => `http://127.0.0.1:${platform.port}/api/v1/public/events/winter-blocks-cup/assets/${id}`,
  )
  const covers = items!.flatMap(({ cover_url, thumbnail_url }) => [cover_url!, thumbnail_url!])
  const answers = await Promise.all([...assets, ...covers].map((address) => fetch(address)))
  // Compares the failed addresses with an empty list, so a failure shows which ones are missing.
  expect(answers.filter(({ ok }) => !ok).map(({ url }) => url)).toEqual([])
  // Without this, the test could pass with no assets found at all.
  expect(assets).toHaveLength(2)
})

test('only the players of an event are reminded of it', async () => {
  const sockets = [connect(platform, one), connect(platform, other)]
  // Waits until both sockets are ready, since a reminder sent earlier could be missed.
  for (const socket of sockets) await expect.poll(() => socket.of('ctl.ready')).toHaveLength(1)
  platform.controls.events.remind('tiles-beast-night')
  platform.controls.events.remind('isles-night-league', 'day')
  const heard = (socket = sockets[0]!) => socket.of('push.event.reminder').map(({ event_id }) => event_id)
  await expect.poll(() => heard()).toEqual([504, LEAGUE])
  // The reminder for the other event went out first, so getting only this one shows that the
  // second player was left out of it.
  await expect.poll(() => heard(sockets[1])).toEqual([LEAGUE])
})
