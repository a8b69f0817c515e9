import { expect, test, vi } from 'vitest'
import { h, provide } from 'vue'
import { findTeachingElements, teachingScopeKey, type TeachingScope } from '../../teaching'
import { useRoomViewModel } from '../model'
import { hostedRoom, useRoomStage } from '../model/room.fixture'
import RoomView from './RoomView.vue'

vi.mock('../../voice', () => import('../model/neighbours.fixture'))
vi.mock('../../chat', () => import('../model/neighbours.fixture'))

const scope = {
  id: 'tour',
  person: () => undefined,
  model: () => ({ ...useRoomViewModel(), capture: null }),
} as unknown as TeachingScope

const stage = useRoomStage({
  setup() {
    provide(teachingScopeKey, scope)
    return () => h(RoomView)
  },
})

test('inside a tour the screen marks what the coach points at, once each, and asks nobody who has left', async () => {
  await stage.enter(hostedRoom())
  const names =
    'room-actions launch-game invite-button room-chat room-members self-member team-picker member-volume'
  expect(names.split(' ').filter((name) => findTeachingElements([name], 'tour').length !== 1)).toEqual([])
  expect(stage.server.departed).not.toHaveBeenCalled()
})
