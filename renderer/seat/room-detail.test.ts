import { expect, test } from 'vitest'
import { createApp } from 'vue'
import { installDataLayer } from '../core/data'
import { cachedRef } from '../core/resources'
import { applyRoomPush } from './room-detail'

installDataLayer(createApp({}))

const before = { id: 7, locked: false, min_points: 5, mode: 'p2p', cloud_host: {}, members: [] }

test.each<['members' | 'state', object, object]>([
  ['members', { members: [{}, {}, {}] }, { members: [{}, {}, {}], player_count: 3 }],
  ['members', { members: [{}], player_count: 4 }, { members: [{}], player_count: 4 }],
  ['members', { members: null, locked: true }, {}],
  ['state', { locked: 'true', mode: 'lan', tags: 'a', id: 8 }, {}],
  ['state', { locked: true, min_points: null, title: '新' }, { locked: true, min_points: null, title: '新' }],
  ['state', { cloud_host: undefined }, { cloud_host: null }],
])('push.room.%s with %j', async (type, fields, changes) => {
  cachedRef('room-detail', [7]).value = before as never
  applyRoomPush({ type: `push.room.${type}`, room_id: '7', ...fields })
  expect(cachedRef('room-detail', [7]).value).toEqual({ ...before, ...changes })
})
