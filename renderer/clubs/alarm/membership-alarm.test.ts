import type { ClubMembership } from '@vostrala/api/records/session'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { at, pass, refusal, useServedPage } from '../../core/api/served-page.fixture'
import { useAccount } from '../../core/data'
import { expectMembership } from '../../membership/expected-membership'
import { takeSnapshot } from '../../membership/membership-snapshot'
import { appRouter, press, text } from '../../membership/shop.fixture'
import { dueWarning } from './due-warning'
import { membershipAlarm, watchMembershipAlarm } from './membership-alarm'
import MembershipAlarm from './MembershipAlarm.vue'

const MINUTE = 60_000
const page = useServedPage([])
const played: string[] = []
let stop = () => {}

beforeEach(() => {
  localStorage.clear()
  played.length = 0
  vi.stubGlobal(
    'Audio',
    class {
      constructor(public file: string) {}
      play = async () => void played.push(/warning_(\w+)_vip/.exec(this.file)![1]!)
      pause = () => {}
    },
  )
})
afterEach(() => stop())

const member = (club_id: number, minutes: number, banned = false) =>
  ({ club_id, access_until: at(minutes * MINUTE), banned_at: banned ? at(0) : null }) as ClubMembership

const shown = () => membershipAlarm.value && [membershipAlarm.value.clubId, membershipAlarm.value.label]

/** Restarts the watcher with the user in this room. */
async function enter(room: object) {
  stop()
  page.answers['GET /rooms/5'] = () => ({ id: 5, event_id: null, club_id: null, ...room })
  useAccount().currentActiveRoom = { id: 5, title: '' }
  stop = watchMembershipAlarm()
  await pass()
}

test.each([
  [[member(1, 31)], undefined],
  [[member(1, 11)], undefined],
  [[member(1, 8)], '1 10 分钟'],
  [[member(1, 5)], '1 5 分钟'],
  [[member(1, -1)], '1 '],
  [[member(1, -11)], undefined],
  [[member(1, 3), member(2, 9)], '2 10 分钟'],
  [[member(1, 3), member(2, 900)], undefined],
  [[member(1, 3), member(2, 900, true)], '1 5 分钟'],
])('of memberships %j the user hears %j', (memberships, expected) => {
  const due = dueWarning(memberships, Date.now(), [])
  expect(due && `${due.membership.club_id} ${due.label}`).toBe(expected)
})

test('each threshold warns once, over restarts too, until the membership is renewed', async () => {
  page.hold(member(1, 12))
  await enter({ club_id: 1 })
  expect(shown()).toBeUndefined()
  await pass(2 * MINUTE + 20_000)
  expect(shown()).toEqual([1, '10 分钟'])
  await pass(MINUTE)
  expect(shown()).toEqual([1, '10 分钟'])
  await enter({ club_id: 1 })
  expect(shown()).toBeUndefined()
  await pass(5 * MINUTE)
  expect(shown()).toEqual([1, '5 分钟'])
  // When the membership ends, the page asks the server for the account again.
  page.answers['GET /me'] = () => ({
    user: { id: 7, nickname: '小满' },
    clubs: [{ id: 1, access_until: at(12 * MINUTE) }],
    active_room: { id: 5, title: '' },
  })
  await pass(5 * MINUTE)
  expect(shown()).toEqual([1, ''])
  expect(played).toEqual(['10', '5', 'end'])

  page.hold(member(1, 9000))
  await pass()
  expect(shown()).toBeUndefined()
})

test.each([
  ['a room of the lobby', {}, [2, '5 分钟']],
  ['a room of the other club', { club_id: 1 }, [1, '5 分钟']],
  ['a room of an event', { event_id: 3 }, undefined],
  ['a room where the user is staff', { club_id: 9 }, undefined],
])('%s', async (_room, room, expected) => {
  page.hold(member(1, 3), member(2, 4), member(9, 4))
  useAccount().stewardClubs = [{ id: 9 }] as never
  await enter(room)
  expect(shown()).toEqual(expected)
})

test('a room that could not be read is asked again, and leaving it ends the alarm', async () => {
  page.hold(member(1, 4))
  await enter({})
  useAccount().currentActiveRoom = null
  expect(shown()).toBeUndefined()

  page.hold(member(2, 4))
  page.answers['GET /rooms/6'] = refusal('忙')
  useAccount().currentActiveRoom = { id: 6, title: '' }
  await pass()
  page.answers['GET /rooms/6'] = () => ({ id: 6, event_id: null, club_id: null })
  await pass(20_000)
  expect(shown()).toEqual([2, '5 分钟'])
})

test('that the membership has ended stays until it is read, and leads to its own club', async () => {
  page.hold(member(2, 1))
  const clubs = [{ id: 2, access_until: at(MINUTE) }]
  page.answers['GET /me'] = () => ({ user: { id: 7 }, clubs, active_room: { id: 5, title: '' } })
  await enter({})
  await pass(30 * MINUTE)
  expect(shown()).toEqual([2, ''])
  const router = appRouter()
  await page.show(MembershipAlarm, {}, [router])
  await press('去续费')
  expect([router.currentRoute.value.fullPath, shown()]).toEqual(['/clubs?club=2', undefined])
})

test('who has just renewed is asked no more, although the account doesn’t show it yet', async () => {
  page.hold(member(2, 4))
  await enter({})
  await page.show(MembershipAlarm, {}, [appRouter()])
  expect(text()).toContain('5 分钟')
  expectMembership(takeSnapshot(2))
  await pass()
  expect(text()).toBe('')
})
