import type { CurrentUser } from '@vostrala/api/records/session'
import type { SocialPreferences } from '@vostrala/api/records/social'
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import type { NotificationPrefs } from '../../../bridge'
import { installDataLayer, refreshResources, resetAccountData, useAccount } from '../../core/data'
import { NoAnswerError } from '../../core/request'
import { overflowTitle } from '../../ui'
import { useSocialSettings } from './social-settings-model'
import SocialPreferencesSettings from './SocialPreferencesSettings.vue'

const server = vi.hoisted(() => ({
  getSocialPreferences: vi.fn<() => Promise<SocialPreferences>>(),
  updateSocialPreferences: vi.fn<(changes: Partial<SocialPreferences>) => Promise<SocialPreferences>>(),
}))
vi.mock('../../core/api/people', async (original) => ({ ...(await original<object>()), ...server }))

let account: SocialPreferences
let stored: NotificationPrefs
const readPreferences = vi.fn(async () => ({ notifications: stored }))
const app = createApp({})
installDataLayer(app)

beforeEach(() => {
  stored = { mode: 'custom', corner: 'nowhere' as never }
  account = {
    friend_request_policy: 'anyone',
    notifications_enabled: false,
    presence_visible: true,
    message_preview: true,
  }
  server.getSocialPreferences.mockImplementation(async () => account)
  server.updateSocialPreferences.mockImplementation(async (changes) => (account = { ...account, ...changes }))
  const prefs = {
    get: readPreferences,
    set: async (patch: { notifications: NotificationPrefs }) => ({
      notifications: (stored = patch.notifications),
    }),
  }
  vi.stubGlobal('vostrala', { prefs })
  useAccount().currentUser = { id: 1 } as CurrentUser
})
afterEach(resetAccountData)

async function open() {
  const settings = app.runWithContext(useSocialSettings)
  await flushPromises()
  return settings
}

test('notifications that the account has off are shown as off, and choosing a kind turns them on', async () => {
  const settings = await open()
  expect([settings.notificationMode.value, settings.notificationPrefs.value.corner]).toEqual([
    'off',
    'bottom-right',
  ])
  await settings.setNotificationMode('system')
  expect([stored.mode, account.notifications_enabled, settings.notificationMode.value]).toEqual([
    'system',
    true,
    'system',
  ])
  await settings.setNotificationMode('off')
  expect([stored.mode, account.notifications_enabled]).toEqual(['off', true])
})

test('a server that refuses takes back what this machine had already stored', async () => {
  const settings = await open()
  server.updateSocialPreferences.mockRejectedValueOnce(new Error('暂时不能修改'))
  await settings.setNotificationMode('system')
  expect([stored.mode, settings.notificationMode.value, settings.error.value]).toEqual([
    'custom',
    'off',
    '暂时不能修改',
  ])
})

test('nothing can be changed before it was loaded, and a second change during the first is ignored', async () => {
  readPreferences.mockRejectedValueOnce(new Error('读取失败'))
  const settings = await open()
  await settings.savePreference('friend_request_policy', 'none')
  expect([settings.error.value, account.friend_request_policy]).toEqual(['读取失败', 'anyone'])

  await settings.load()
  expect([settings.error.value, settings.loaded.value]).toEqual(['', true])
  const first = settings.savePreference('friend_request_policy', 'shared')
  await settings.savePreference('friend_request_policy', 'none')
  await first
  expect(account.friend_request_policy).toBe('shared')
})

test('a setting that the server has not told yet shows none', async () => {
  resetAccountData()
  let tell = (_told: SocialPreferences) => {}
  server.getSocialPreferences.mockReturnValueOnce(new Promise((resolve) => (tell = resolve)))
  useAccount().currentUser = { id: 3 } as CurrentUser
  const global = { plugins: [installDataLayer], directives: { overflowTitle } }
  const view = mount(SocialPreferencesSettings, { global })
  const policy = () => view.get('[aria-label^="谁可以向我发送好友申请"]').text()
  await flushPromises()
  expect(policy()).toBe('—')
  tell({ ...account, friend_request_policy: 'none' })
  await flushPromises()
  expect(policy()).toBe('没有人')
  view.unmount()
})

test('a record that a later refresh brings ends the failure of the first', async () => {
  resetAccountData()
  server.getSocialPreferences.mockRejectedValueOnce(new NoAnswerError())
  useAccount().currentUser = { id: 2 } as CurrentUser
  const settings = await open()
  expect([settings.error.value, settings.loaded.value]).toEqual(['服务端没有及时响应，请重试', false])
  await refreshResources(['social-preferences'])
  expect([settings.error.value, settings.loaded.value]).toEqual(['', true])
})
