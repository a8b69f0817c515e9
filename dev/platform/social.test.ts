import type { FriendRequests } from '@vostrala/api/records/social'
import { afterEach, expect, test, vi } from 'vitest'
import { enter } from './client'
import { startPlatform, teammates, type Platform } from './index'

const STRANGER = teammates[2]!.userId

let platform: Platform
afterEach(async () => {
  vi.useRealTimers()
  await platform.stop()
})

async function newcomer(lively = false) {
  platform = await startPlatform({ lively })
  const account = platform.accounts[4]!
  const { call } = await enter(platform, account)
  const requests = async () => (await call<FriendRequests>('GET /friends/requests')).body
  const friends = async () => (await call<{ items: object[] }>('GET /friends')).body.items
  return { me: account.userId, call, requests, friends }
}

test('of two requests that crossed, none is left once one is accepted', async () => {
  const { me, call, requests, friends } = await newcomer()
  await call('POST /friends/requests', { user_id: STRANGER })
  platform.controls.social.request(STRANGER, me)
  platform.controls.social.accept(STRANGER, me)
  expect(await requests()).toEqual({ incoming: [], outgoing: [] })
  expect(await friends()).toMatchObject([{ user_id: STRANGER, remark: '', group_name: null }])
})

test.each([
  ['POST /friends/requests', { user_id: STRANGER + 1, message: '长'.repeat(101) }],
  [`PATCH /friends/${STRANGER}`, { remark: '长'.repeat(21) }],
  [`PATCH /friends/${STRANGER}`, { group_name: '长'.repeat(21) }],
  ['PATCH /social/preferences', { presence_visible: 'no' }],
])('%s refuses what no client may send (%#)', async (route, body) => {
  const { me, call } = await newcomer()
  platform.controls.social.befriend(me, STRANGER)
  expect((await call(route, body)).status).toBe(400)
})

test.each([
  [true, 1],
  [false, 0],
])('lively %s: a teammate who is asked makes %i friend by themselves', async (lively, count) => {
  const { me, friends } = await newcomer(lively)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  platform.controls.social.request(me, STRANGER)
  vi.advanceTimersByTime(12_000)
  vi.useRealTimers()
  expect(await friends()).toHaveLength(count)
})
