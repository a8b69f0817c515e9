import { ApiError } from '@vostrala/api/error'
import type { Announcement } from '@vostrala/api/records/support'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  installDataLayer,
  refreshResources,
  resetAccountData,
  useAccount,
  useFeedback,
} from '../../core/data'
import { useWorkspace } from '../../core/workspace'
import AnnouncementBanner from './AnnouncementBanner.vue'

const listAnnouncements = vi.hoisted(() => vi.fn())
vi.mock('../../core/api/growth', () => ({
  listAnnouncements,
  readAnnouncement: () => Promise.reject(new Error()),
}))

const item = (id: number, more: Partial<Announcement> = {}): Announcement => ({
  id,
  kind: 'notice',
  level: 'info',
  title: `第 ${id} 条`,
  body: '',
  link: '',
  is_read: false,
  ...more,
})

enableAutoUnmount(afterEach)
beforeEach(() => {
  resetAccountData()
  useAccount().currentUser = { id: 1 } as never
})

async function show(...items: Announcement[]) {
  listAnnouncements.mockResolvedValue(items)
  const banner = mount(AnnouncementBanner, { global: { plugins: [installDataLayer] } })
  await flushPromises()
  return banner
}

test('an urgent one comes first and stays', async () => {
  const banner = await show(item(1), item(2, { level: 'critical' }), item(3, { is_read: true }))
  expect(banner.text()).toContain('第 2 条')
  expect(banner.text()).toContain('还有 1 条')
  expect(banner.find('[aria-label="知道了"]').exists()).toBe(false)
})

test('maintenance is an alert that unfolds', async () => {
  const banner = await show(item(1, { kind: 'maintenance', body: '一小时' }))
  expect(banner.attributes('role')).toBe('alert')
  expect(banner.text()).not.toContain('一小时')
  await banner.get('button').trigger('click')
  expect(banner.text()).toContain('一小时')
  expect(banner.find('[aria-label="知道了"]').exists()).toBe(false)
})

test('what was read goes at once, also when the server does not hear of it', async () => {
  const banner = await show(item(1), item(2))
  await banner.get('[aria-label="知道了"]').trigger('click')
  expect(banner.text()).toContain('第 2 条')
  await banner.get('[aria-label="知道了"]').trigger('click')
  expect(banner.find('.app-banner').exists()).toBe(false)
  await refreshResources(['announcements'])
  expect(banner.find('.app-banner').exists()).toBe(false)

  listAnnouncements.mockRejectedValue(new ApiError(400))
  await refreshResources(['announcements'])
  expect(useFeedback().message).toBe('')
})

test.each([
  ['https://www.vostrala.com/news', true],
  ['http://www.vostrala.com/news', false],
  ['javascript:alert(1)', false],
  ['/news', false],
])('a link to %s can be opened: %s', async (link, opens) => {
  expect((await show(item(1, { link }))).text().includes('查看详情')).toBe(opens)
})

test('each game has announcements of its own', async () => {
  const banner = await show(item(1))
  listAnnouncements.mockResolvedValue([item(2)])
  useWorkspace().lobbyGame = 'blocks'
  await flushPromises()
  expect(banner.text()).toContain('第 2 条')
  expect(listAnnouncements).toHaveBeenLastCalledWith('blocks')
  useWorkspace().lobbyGame = 'all'
  await flushPromises()
  expect(banner.text()).toContain('第 1 条')
})
