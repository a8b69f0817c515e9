import { afterEach, expect, test, vi } from 'vitest'
import { setActiveRoom } from '../../../seat'
import { message } from '../../model/records.fixture'
import { useChat } from '../../store'
import { held, row, settle, show, signIn } from '../social.fixture'
import SocialView from '../SocialView.vue'

vi.mock('../../panel/ChatPanel.vue', () => ({ default: { render: () => null } }))
afterEach(() => vi.useRealTimers())

test('the rows keep their places until a second after the pointer has moved, but show what the user asks for', async () => {
  const list = held()
  await signIn({ 'GET /conversations': list.answer })
  const { wrapper } = await show(SocialView)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const shown = () =>
    wrapper.findAll('.conversation-row').map((one) => Number(one.attributes('data-conversation-id')))
  let place = 0
  const move = (by = 10) => wrapper.get('.lists').trigger('pointermove', { clientX: (place += by) })

  await move()
  await list.release({ items: [row(1), row(2), row(3)] })
  expect(shown()).toEqual([1, 2, 3])

  await move()
  useChat().bumpConversation(3, message(6, { created_at: '2030-01-01T00:00:00Z' }))
  await settle()
  expect(shown()).toEqual([1, 2, 3])
  await wrapper.get('input[type=search]').setValue('没有这个人')
  expect(shown()).toEqual([])
  await wrapper.get('input[type=search]').setValue('')
  expect(shown()).toEqual([3, 1, 2])

  await move()
  useChat().bumpConversation(2, message(6, { created_at: '2030-01-02T00:00:00Z' }))
  await vi.advanceTimersByTimeAsync(900)
  expect(shown()).toEqual([3, 1, 2])
  await move(1)
  await vi.advanceTimersByTimeAsync(100)
  expect(shown()).toEqual([2, 3, 1])
})

test("the room's row stands in its place at once when its conversation has loaded", async () => {
  const opening = held()
  await signIn({
    'GET /conversations': { items: [row(1)] },
    'GET /rooms/9': { id: 9, title: '开荒', members: [] },
    'POST /conversations/room/9': opening.answer,
  })
  const { wrapper } = await show(SocialView)
  setActiveRoom({ id: 9, title: '开荒' })
  await settle()
  await wrapper.get('.lists').trigger('pointermove', { clientX: 10 })
  await opening.release(row(90, { kind: 'room', room_id: 9 }))
  expect(wrapper.findAll('.conversation-row')).toHaveLength(2)
})
