import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas } from '../../teaching/schemas'
import ProfileView from './ProfileView.vue'

vi.mock('../settings', () => {
  const panel = { render: () => null }
  const names = ['NetworkSettings', 'SocialPreferencesSettings', 'ThemeToggle', 'UsageGuideActions']
  return Object.fromEntries([...names, 'VoiceSettings'].map((name) => [name, panel]))
})
enableAutoUnmount(afterEach)

/** As little as a tour gives: the schema's defaults, and a few demo values over them. */
const model = () => ({
  ...Object.fromEntries(
    Object.entries(teachingModelSchemas.ProfileView.fields).map(([name, value]) => [name, ref(value)]),
  ),
  session: ref({ id: -1, nickname: '我', passport_id: '100001', created_at: '2026-01-01T00:00:00Z' }),
  clubs: ref([]),
  features: {},
  diagnosticsVisible: ref(false),
  date: () => '2026/1/1',
  newRecoveryCodes: ref([]),
  qrDataUri: ref(''),
})

test('inside a tour the cards stand under the titles that it looks for, and nothing asks the server', () => {
  const fetch = vi.spyOn(globalThis, 'fetch')
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:rest(.*)*', component: {} }],
  })
  const scope = { id: 'tour', person: () => undefined, model } as unknown as TeachingScope
  const page = mount(ProfileView, {
    global: {
      plugins: [router],
      provide: { [teachingScopeKey as symbol]: scope },
      directives: { tooltip: {}, overflowTitle: {} },
    },
  })
  const cards = page.findAll('.page-backdrop--profile section.card > header h2')
  expect(cards.map((title) => title.text())).toEqual([
    '基本信息',
    '账号与安全',
    '社交',
    '语音',
    '网络',
    '充值',
    '关于',
  ])
  expect(page.find('.help-setting').text()).toBe('获得帮助')
  expect(fetch).not.toHaveBeenCalled()
})
