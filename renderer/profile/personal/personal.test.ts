import { beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { createMemoryHistory, createRouter, type Router } from 'vue-router'
import { held, never, pass, refusal, useServedPage } from '../../core/api/served-page.fixture'
import { featureFlags, useAccount } from '../../core/data'
import { fill, text } from '../../login/as-user.fixture'
import { press } from '../../membership/shop.fixture'
import { setActiveRoom, useActiveRoom } from '../../seat'
import { frameNotice } from '../../ui'
import ProfileView from './ProfileView.vue'
import { useGiftRedemption } from './purchases/gift-redemption'

// These panels have their own tests, and need more of the bridge than this file provides.
vi.mock('../settings', () => {
  const panel = { render: () => null }
  const names = ['NetworkSettings', 'SocialPreferencesSettings', 'ThemeToggle', 'UsageGuideActions']
  return Object.fromEntries([...names, 'VoiceSettings'].map((name) => [name, panel]))
})

const page = useServedPage([])
let router: Router
let prefs: { hideToTray: boolean }

beforeEach(() => {
  const component = { render: () => null }
  router = createRouter({
    history: createMemoryHistory(),
    routes: ['/profile', '/login', '/support'].map((path) => ({ path, component })),
  })
  prefs = { hideToTray: true }
  const { app, prefs: saving } = window.vostrala
  const info = {
    version: '1.0.0',
    platform: 'win32',
    arch: 'x64',
    variant: 'offline',
    updateChannel: 'public',
  }
  const overlay = { overlayBackends: [], overlayInfo: { coreInstalled: true } }
  Object.assign(app, { info: async () => ({ ...info, ...overlay }) })
  Object.assign(saving, { get: async () => prefs })
  for (const name in featureFlags) Object.assign(featureFlags, { [name]: false })
})

async function open(path = '/profile') {
  await router.push(path)
  const view = defineComponent(() => () => h(ProfileView))
  await page.show(view, {}, [router, { install: (app) => app.directive('tooltip', {}) }])
}

test.each([
  ['ticket_usage', true],
  ['payments', false],
] as const)('the link to the day tickets, with only %s switched on', async (flag, opens) => {
  featureFlags[flag] = true
  await open('/profile?from=notice&tickets=1')
  expect(router.currentRoute.value.fullPath).toBe('/profile?from=notice')
  expect(document.querySelectorAll('dialog[open]')).toHaveLength(opens ? 1 : 0)
})

test('a nickname is sent only when it is another one, and a refusal keeps what was typed', async () => {
  featureFlags.account_changes = true
  await open()
  await press('修改昵称')
  await fill('昵称', ' 小满 ')
  await press('保存')
  expect(text()).not.toContain('其他玩家在大厅')

  page.answers['PATCH /me'] = refusal('参数错误', { nickname: '这个名字有人用了' })
  await press('修改昵称')
  await fill('昵称', '大满')
  await press('保存')
  expect(text()).toContain('这个名字有人用了')
  expect(useAccount().currentUser?.nickname).toBe('小满')
  expect(page.sent('PATCH /me')).toEqual([{ nickname: '大满' }])

  page.answers['PATCH /me'] = never
  await press('保存')
  await pass(60_000)
  expect(text()).toContain('服务端没有及时响应')
  page.answers['PATCH /me'] = () => ({ id: 7, nickname: '大满' })
  await press('保存')
  expect(useAccount().currentUser?.nickname).toBe('大满')
  expect(text()).not.toContain('其他玩家在大厅')

  const reply = held()
  page.answers['PATCH /me'] = reply.answer
  await press('修改昵称')
  await fill('昵称', '圆满')
  await press('保存')
  await press('取消')
  expect(text()).not.toContain('其他玩家在大厅')
  await press('修改昵称')
  await reply.give({ id: 7, nickname: '圆满' })
  expect(text()).toContain('其他玩家在大厅')

  await fill('昵称', '美满')
  await press('保存')
  await press('取消')
  await reply.give(refusal('参数错误', { nickname: '这个名字有人用了' })())
  expect(frameNotice.current.value?.text).toBe('昵称：这个名字有人用了')
})

test('the version tells how the check for a newer one goes', async () => {
  await open()
  const version = () => document.querySelector<HTMLElement>('[aria-label^="当前版本 1.0.0，点击检查更新"]')!
  const latest = held()
  page.answers['GET /public/client/latest'] = latest.answer
  const check = async (reply: unknown) => {
    version().click()
    await pass()
    expect(version().textContent).toBe('检查中…')
    await latest.give(reply)
    return version().textContent
  }
  expect(await check(refusal('坏了')())).toBe('检查失败，点击重试')
  expect(await check({ update_available: false })).toBe('已是最新版本')
  await pass(3000)
  expect(version().textContent).toBe('1.0.0')
})

test('preferences that arrive late leave the switch where the user has put it', async () => {
  const read = held()
  Object.assign(window.vostrala.prefs, { get: read.answer })
  await open()
  const tray = document.querySelector<HTMLInputElement>('[aria-label^="关闭窗口后继续运行"]')!
  tray.click()
  await read.give({ hideToTray: true })
  expect(tray.getAttribute('aria-label')).toBe('关闭窗口后继续运行：关')
})

test('whoever is in a room is asked first, and signed out though the server refuses to let them leave', async () => {
  setActiveRoom({ id: 5, title: '今晚开荒' })
  page.answers['POST /rooms/5/leave'] = refusal('房间忙')
  page.answers['DELETE /auth/client-online'] = () => ({})
  await open()
  await press('退出登录 / 切换账号')
  expect(text()).toContain('你还在「今晚开荒」里，退出房间并登出？')
  expect(page.sent('DELETE /auth/client-online')).toEqual([])

  await press('退出房间并登出')
  expect(page.sent('POST /rooms/5/leave')).toHaveLength(1)
  expect([useAccount().currentUser, useActiveRoom().activeRoom.value]).toEqual([null, null])
  expect(router.currentRoute.value.path).toBe('/login')
})

test('a club that does not open leaves the gift code for another try, and another account never sees it', async () => {
  const arrived = vi.fn()
  let use!: ReturnType<typeof useGiftRedemption>
  const owner = defineComponent(() => {
    use = useGiftRedemption(arrived)
    return () => null
  })
  await page.show(owner, {}, [router])
  use.choice = { code: 'GIFT-1' }
  await use.choose({ clubId: 1, code: 'GIFT-1' })
  expect(use).toMatchObject({ choice: { code: 'GIFT-1' }, navigationError: '未能打开目标俱乐部，请重试' })
  await page.switchAccount()
  await pass()
  expect(use).toMatchObject({ choice: null, navigationError: '' })

  router.addRoute({ name: 'clubs', path: '/clubs', component: owner })
  use.choice = { code: 'GIFT-1' }
  await use.choose({ clubId: 1, code: 'GIFT-1' })
  expect([use.choice, arrived.mock.calls.length]).toEqual([null, 1])
})
