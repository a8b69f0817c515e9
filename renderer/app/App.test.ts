import type { CurrentUser } from '@vostrala/api/records/session'
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryHistory, createRouter, type Router } from 'vue-router'
import { resetAccountData, storeContainer, useAccount } from '../core/data'
import { roomGateError, staffConfirmPrompt } from '../rooms'
import { openStaffConfirmPrompt } from '../rooms/gate'
import { useRoomRealname } from '../rooms/room-realname'
import App from './App.vue'

vi.mock('./page-services', async () => {
  const { ref } = await import('vue')
  return { usePageServices: () => ({ booted: ref(true), failed: ref(false) }) }
})
vi.mock('../chat', async (original) => ({
  ...(await original<object>()),
  SocialView: { name: 'SocialView', props: ['fullscreenMode', 'mainInteraction'], template: '<aside />' },
}))
vi.mock('../voice', async (original) => ({
  ...(await original<object>()),
  useVoice: () => ({ phoneVoiceOpen: false }),
}))
vi.mock('./software-tour', () => ({ offerSoftwareTour: () => {} }))
// `App` loads these components on demand. On a busy machine that could end after the last test, and fail the run.
vi.mock('./shell/FrameNews.vue', () => ({ __esModule: true, default: { render: () => null } }))
vi.mock('./shell/FrameBanners.vue', () => ({ __esModule: true, default: { render: () => null } }))
vi.mock('./shell/MedalAwardNotice.vue', () => ({ __esModule: true, default: { render: () => null } }))

let width = 1200
let router: Router
let page: ReturnType<typeof mount>

const titleBar = `<div><i id="ground" /><button class="window-button" id="close" /><button id="chip"><b id="name" /></button></div>`

async function show(path = '/lobby') {
  router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/login', component: { template: '<form />' }, meta: { public: true } },
      { path: '/:rest(.*)*', component: { template: '<section class="page"><p id="text" /></section>' } },
    ],
  })
  await router.push(path)
  page = mount(App, {
    attachTo: document.body,
    global: {
      plugins: [router, storeContainer],
      directives: { tooltip: {} },
      stubs: {
        TitleBar: { template: titleBar },
        SideNav: { template: '<nav />' },
        ...Object.fromEntries(
          ['LoginMembershipRewardPrompt', 'PendingRatingPrompt', 'UpdateNotice'].map((name) => [name, true]),
        ),
      },
    },
  })
  await flushPromises()
}

beforeEach(() => {
  width = 1200
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(() => new DOMRect(0, 0, width, 50))
  vi.stubGlobal('vostrala', { prefs: { get: async () => ({ theme: 'dark' }) } })
  resetAccountData()
  useAccount().currentUser = { id: 1, realname_verified: false } as CurrentUser
})
afterEach(() => {
  page.unmount()
  vi.restoreAllMocks()
})

const social = () => page.getComponent({ name: 'SocialView' })

test('the sign-in page stands alone', async () => {
  await show('/login')
  expect(page.find('form').exists()).toBe(true)
  expect(page.find('nav, aside').exists()).toBe(false)
  await router.push('/lobby')
  expect(page.findAll('nav, aside')).toHaveLength(2)
})

test.each([
  [480, true],
  [481, false],
])('at %i px a full-window social layer makes the rest inert: %s', async (pixels, inert) => {
  width = pixels
  await show()
  const main = page.get('.main-window').element as HTMLElement
  social().vm.$emit('fullscreenChange', true)
  await flushPromises()
  expect(main.inert).toBe(inert)
  social().vm.$emit('fullscreenChange', false)
  await flushPromises()
  expect(main.inert).toBe(false)
})

test('using the page folds the social layer, handling the window does not', async () => {
  await show()
  const counts: Record<string, number> = {}
  for (const id of ['text', 'ground', 'close', 'chip', 'name']) {
    const before = social().props('mainInteraction')
    await page.get(`#${id}`).trigger('pointerdown')
    counts[id] = social().props('mainInteraction') - before
  }
  expect(counts).toEqual({ text: 1, ground: 0, close: 0, chip: 1, name: 1 })
})

test('the chrome takes a ground of its own while content lies under it', async () => {
  await show()
  const scrolled = page.get('.page')
  scrolled.element.scrollTop = 3
  await scrolled.trigger('scroll')
  expect(page.get('header').classes()).toContain('glass')
  await router.push('/clubs')
  await flushPromises()
  expect(page.get('header').classes()).not.toContain('glass')
})

test('the name prompt belongs to its account and to the page that raised it', async () => {
  await show()
  const { requireRoomRealname, roomRealnameOpen } = useRoomRealname()
  expect(requireRoomRealname()).toBe(false)
  expect(roomRealnameOpen.value).toBe(true)
  await flushPromises()
  expect(document.querySelector('dialog')?.textContent).toContain('前往萤岫加速器进行实名认证')
  await router.push('/clubs')
  expect(roomRealnameOpen.value).toBe(false)

  requireRoomRealname()
  useAccount().currentUser = { id: 2, realname_verified: true } as CurrentUser
  expect(roomRealnameOpen.value).toBe(false)
  expect(requireRoomRealname()).toBe(true)
})

test('what the join gate asks and says is shown until it is answered', async () => {
  await show()
  const text = () => document.querySelector('dialog')?.textContent
  void openStaffConfirmPrompt({ id: 7, title: '七号', club_id: 1, club_name: '萤火' }, '房间已满。')
  await flushPromises()
  expect(text()).toContain('加入「七号」？房间已满。')
  staffConfirmPrompt.value = null
  roomGateError.value = '房间已解散'
  await flushPromises()
  expect(text()).toContain('房间已解散')
  document.querySelector<HTMLElement>('dialog footer button')!.click()
  await flushPromises()
  expect([text(), roomGateError.value]).toEqual([undefined, ''])
})
