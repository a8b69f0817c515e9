import type { PendingRating } from '@vostrala/api/records/rooms'
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { featureFlags, storeContainer } from '../../core/data'
import RatingDialog from './RatingDialog.vue'

const rateRoom = vi.hoisted(() => vi.fn())
vi.mock('../../core/api', () => ({ api: { rateRoom } }))
vi.mock('../../core/directories', async (original) => ({
  ...(await original<object>()),
  watchPerson: () => {},
}))
vi.mock('../../voice', () => ({ wasRoomVoiced: () => null }))

const pending = { room_id: 3, title: '开荒', game: '方块', host_user_id: 2, link_mode: 'p2p', latency_ms: 0 }
const show = () =>
  mount(RatingDialog, {
    props: { pending: pending as PendingRating },
    global: { plugins: [storeContainer], stubs: { teleport: true } },
  })

afterEach(() => {
  featureFlags.reputation = false
})

test('the host must be rated while reputation counts; what was left open is sent as such', async () => {
  featureFlags.reputation = true
  const dialog = show()
  const submit = dialog.get<HTMLButtonElement>('[type="submit"]')
  expect(submit.element.disabled).toBe(true)
  await dialog.get('[aria-label="4 分"]').trigger('click')
  await dialog.get('[aria-label="语音 2 分"]').trigger('click')
  await dialog.get('[aria-label="网络 5 分"]').trigger('click')
  await dialog.get('[aria-label="网络质量"] .clear').trigger('click')
  await dialog.get('textarea').setValue('  不错 ')

  rateRoom.mockRejectedValueOnce(new Error('稍后再试'))
  await dialog.get('form').trigger('submit')
  await flushPromises()
  expect(dialog.get('[role="alert"]').text()).toBe('稍后再试')
  expect(dialog.emitted('done')).toBeUndefined()

  await dialog.get('form').trigger('submit')
  await flushPromises()
  expect(dialog.emitted('done')).toHaveLength(1)
  expect(rateRoom.mock.lastCall).toEqual([
    {
      roomId: 3,
      score: 4,
      comment: '不错',
      link_mode: 'p2p',
      latency_ms: 0,
      voice_score: 2,
      network_score: null,
    },
  ])
})

test('without reputation the host is not rated', async () => {
  const dialog = show()
  expect(dialog.text()).toContain('直连')
  expect(dialog.text()).not.toContain('延迟')
  await dialog.get('form').trigger('submit')
  expect(rateRoom.mock.lastCall![0]).toMatchObject({
    score: undefined,
    network_score: null,
    voice_score: null,
  })
})
