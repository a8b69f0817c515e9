/*
 * Mounts the client's real views on demo data and uses them as the tours do. `views` says how each
 * is mounted and what has to be found in it, `show` builds the scene around it, and `find` and
 * `tap` take the part of the pointer. The hooks around each test collect requests, console
 * messages, modal dialogs and saved settings, so a test fails on these even when its own checks
 * pass.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, h, provide, shallowRef, type Component } from 'vue'
import { createMemoryHistory, createRouter, RouterLink } from 'vue-router'
import ChatPanel from '../chat/panel/ChatPanel.vue'
import PlayerDialog from '../chat/player/PlayerDialog.vue'
import SocialView from '../chat/social/SocialView.vue'
import ClubsView from '../clubs/club/ClubsView.vue'
import EventDetailView from '../clubs/event/EventDetailView.vue'
import EventsView from '../clubs/events/EventsView.vue'
import { installDataLayer } from '../core/data'
import { control, settle, text } from '../login/as-user.fixture'
import SideNav from '../navigation/SideNav.vue'
import GrowthView from '../profile/growth/GrowthView.vue'
import LeaderboardView from '../profile/leaderboard/LeaderboardView.vue'
import ProfileView from '../profile/personal/ProfileView.vue'
import { NetworkSettings, SocialPreferencesSettings, ThemeToggle, VoiceSettings } from '../profile/settings'
import InviteDialog from '../rooms/dialogs/InviteDialog.vue'
import RoomList from '../rooms/lobby/list/RoomList.vue'
import LobbyView from '../rooms/lobby/LobbyView.vue'
import RoomView from '../rooms/screen/RoomView.vue'
import { findTeachingElements, teachingScopeKey } from '../teaching'
import type { TeachingView } from '../teaching/schemas'
import { overflowTitle, provideMainLayout, tooltip } from '../ui'
import { VoiceBar } from '../voice'
import { demoLobbyRooms } from './demo/room'
import { createTeachingScope } from './scope/create-scope'
import { provideTeachingRouter } from './scope/router'
import type { TourScope } from './scope/world'

// Without this, the lookups in the document could find elements of an earlier test's scene.
enableAutoUnmount(afterEach)

// No demo screen may send a request, log a warning or error, open a modal dialog over the coach, or save a setting.
const requests = vi.fn()
/**
 * Warnings and errors share this mock, so neither is let through.
 */
const complaints = vi.fn()
const modals = vi.fn()
// Set up before the view is mounted, because it may send or log something at once.
beforeEach(() => {
  localStorage.clear()
  vi.stubGlobal('fetch', requests)
  // The mock takes the place of the real method, so a dialog that calls it is recorded but doesn't
  // become modal.
  vi.spyOn(HTMLDialogElement.prototype, 'showModal').mockImplementation(modals)
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(complaints)
})
afterEach(() => {
  // `splice(0)` also empties the lists, so calls from this test aren't blamed on the next one.
  const calls = [requests, complaints, modals].map(({ mock }) => mock.calls.splice(0))
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  // Comes last, so that the globals and spies are restored even when it fails. The spread turns
  // the stored settings into a plain object, which is `{}` when nothing was saved.
  expect([...calls, { ...localStorage }]).toEqual([[], [], [], {}])
})

interface Shown {
  view: Component
  props?: object
  /** True for the tour of the whole client, false for the tour of a room. */
  overview?: boolean
  /** What the tours point at: names of targets, selectors, or the whole text of a heading. */
  finds?: string[]
}

/**
 * The record covers the whole `TeachingView` type, so a new name in it fails the type check until
 * it has an entry here. A view without `finds` still has to mount without complaints.
 */
const views: Record<TeachingView, Shown> = {
  RoomView: {
    view: RoomView,
    finds:
      'room-actions launch-game invite-button room-chat room-members self-member team-picker member-volume'.split(
        ' ',
      ),
  },
  ProfileView: {
    view: ProfileView,
    finds: [
      'voice-mode',
      '.page-backdrop--profile section.card > header h2',
      '.help-setting',
      '基本信息',
      '语音',
      '网络',
      '关于',
    ],
  },
  SocialView: {
    view: SocialView,
    finds: ['social-panel', 'room-chat-panel', '[aria-label="社交层"] .chat-stage textarea', 'voice-bar'],
  },
  VoiceBar: { view: VoiceBar, finds: ['voice-bar', 'mic-button'] },
  VoiceSettings: { view: VoiceSettings, finds: ['voice-settings', 'voice-mode'] },
  InviteDialog: { view: InviteDialog, props: { room: {} }, finds: ['invite-dialog', 'invite-copy'] },
  ChatPanel: {
    view: ChatPanel,
    props: { conversationId: -770, active: true },
    finds: ['.chat-panel .stream', '[aria-label="和房间成员说点什么…"]'],
  },
  SocialPreferencesSettings: { view: SocialPreferencesSettings },
  NetworkSettings: { view: NetworkSettings },
  ThemeToggle: { view: ThemeToggle, finds: ['[aria-label="外观：亮色"]'] },

  SideNav: {
    view: SideNav,
    props: { expandedGlass: false },
    overview: true,
    finds: ['lobby', 'clubs', 'events', 'growth', 'leaderboard', 'profile'].map(
      (page) => `[aria-label="主导航"] [data-guide-nav="/${page}"]`,
    ),
  },
  LobbyView: {
    view: LobbyView,
    overview: true,
    finds: [
      '.filters [aria-label="按游戏筛选"]',
      '.filters input[type="search"]',
      '.rooms .room',
      '[data-guide-action="create-room"]',
    ],
  },
  RoomList: { view: RoomList, props: { rooms: demoLobbyRooms() }, overview: true, finds: ['.room'] },
  ClubsView: {
    view: ClubsView,
    overview: true,
    finds: ['.club-rail button:last-child', '.club-hero', '.announcement', '.hero-actions'],
  },
  EventsView: {
    view: EventsView,
    overview: true,
    finds: ['.event-detail .actions a[href="/events/weekend-building"]'],
  },
  EventDetailView: {
    view: EventDetailView,
    overview: true,
    finds: ['.event-hero', '.facts', '[aria-labelledby="event-rules"]', '.participation'],
  },
  GrowthView: {
    view: GrowthView,
    overview: true,
    finds: ['.overview', '.title-progress .progress-medal'],
  },
  LeaderboardView: {
    view: LeaderboardView,
    overview: true,
    finds: ['.filters .period-switch button:first-child', '.period-switch button:last-child', '.mine'],
  },
  PlayerDialog: {
    view: PlayerDialog,
    props: { userId: -2 },
    overview: true,
    finds: ['.player-profile-card .totals', '.player-profile-card .friend-action'],
  },
}

/** Shows the view as a tour's scene does: in the page, with its own scope and router. */
async function show({ view, props, overview = false }: Shown) {
  // Stands in for each page, since the scene shows the view directly and needs just the addresses.
  const blank = { render: () => null }
  // The named route serves links to an event by name. The second route matches all other paths,
  // because the router warns about a path without a match, and a warning fails the test.
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/events/:slug', name: 'event-detail', component: blank },
      { path: '/:rest(.*)*', component: blank },
    ],
  })
  // Awaited, so that the route and its slug are in place when the view is mounted.
  await router.push('/events/weekend-building')
  const scope = createTeachingScope()
  scope.presentation.overview.value = overview
  // Comes before mounting, because the common members read the router while a model is built.
  scope.software.router.value = router
  // Otherwise the navigation would leave out the events link that the `SideNav` entry looks for.
  scope.software.hasEvents.value = true

  // A wrapper is needed because `provide` reaches the descendants of the component that calls it,
  // here the view.
  const Scene = defineComponent(() => {
    provide(teachingScopeKey, scope)
    provideTeachingRouter(router)
    provideMainLayout(shallowRef(null))
    return () => [h('div', { id: `teaching-titlebar-${scope.id}` }), h(view, props)]
  })
  const global = {
    plugins: [installDataLayer],
    components: { RouterLink },
    directives: { tooltip, overflowTitle },
  }
  // Attached to the page, because `find` searches the document and an element outside it can't
  // take the focus.
  mount(Scene, { attachTo: document.body, global })
  await settle()
  return scope
}

/**
 * Tries a teaching target's name, then a selector, then the whole text of a heading or option. A
 * text such as 基本信息 is also a valid selector that matches no element, so it gets through to the
 * last attempt. If several elements have the target's name, the last one counts.
 */
const find = <Found extends HTMLElement>(what: string) =>
  (findTeachingElements([what]).at(-1) ??
    document.querySelector(what) ??
    [...document.querySelectorAll('h2, [role="option"]')].find(
      ({ textContent }) => textContent.trim() === what,
    )) as Found | undefined

/** Focuses and clicks a control as the tours' pointer does, without the other events of a mouse. */
async function tap(what: string) {
  const found = find(what)
  // A target may be a wrapper around its control. In that case the first button inside it is
  // tapped.
  const control = found?.matches('button, a, [role="option"]') ? found : found?.querySelector('button')
  // The second argument puts the target's name into the failure message.
  expect(control, what).toBeTruthy()
  // A dispatched click doesn't move the focus, so that has to be done separately.
  control!.focus()
  control!.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  await settle()
}

test.each(Object.entries(views))(
  '%s runs on its demo data and has what the tours look for',
  async (_name, shown) => {
    await show(shown)
    // Compares the list of what wasn't found with an empty one, so a failure names all the missing
    // targets at once.
    expect(shown.finds?.filter((what) => !find(what)) ?? []).toEqual([])
    // Text that is put together from a member the demo lacks would contain one of these.
    expect(text()).not.toMatch(/undefined|NaN|\[object/)
  },
)

// Each row gives a view, the taps in their order and a check of the result, which reads the
// scope's state or the text on the page.
test.each<[does: string, view: TeachingView, taps: string[], done: (scope: TourScope) => unknown]>([
  ['starts the game', 'RoomView', ['launch-game'], ({ state }) => state.gameLaunching.value],
  ['opens the room’s chat', 'RoomView', ['room-chat'], ({ state }) => state.chatOpen.value],
  ['joins a team', 'RoomView', ['team-picker', 'A队'], ({ voice }) => voice.channelName.value === 'A队'],
  [
    'opens the microphone and its volume',
    'VoiceBar',
    ['mic-button'],
    ({ state }) => state.mic.value && find('microphone-controls'),
  ],
  [
    'filters by game',
    'LobbyView',
    ['.filters [aria-label="按游戏筛选"]', '我的世界'],
    () => find('.filters [aria-label="按游戏筛选"]')?.textContent.includes('我的世界'),
  ],
  [
    'changes the club',
    'ClubsView',
    ['.club-rail button:last-child'],
    () => find('.announcement')?.textContent.includes('先来频道打个招呼吧。'),
  ],
  [
    'wears a title',
    'GrowthView',
    ['.progress-medal'],
    () => find('.progress-medal')?.textContent.includes('展示中'),
  ],
  [
    'shows the rank of all time',
    'LeaderboardView',
    ['.period-switch button:last-child'],
    () => find('.mine')?.textContent.includes('#18'),
  ],
])('a tap %s', async (_does, view, taps, done) => {
  const scope = await show(views[view])
  // The result must not be there before the taps, or a state that was true from the start would
  // pass. The leaderboard, for example, may show #18 only after the tap on the second period.
  expect(done(scope)).toBeFalsy()
  // One at a time, because a later target, such as an option, may appear only after the tap before
  // it.
  for (const what of taps) await tap(what)
  expect(done(scope)).toBeTruthy()
})

test('an invitation goes to the friend who stays picked, and the dialog closes', async () => {
  await show(views.RoomView)
  await tap('invite-button')
  expect(text()).toContain('小橘在线')
  await tap('invite-copy')
  expect(text()).toContain('已复制')
  // Picks the first friend, then the second, then taps the first again, which removes that one.
  // One friend stays picked, and so the text below counts one invitation.
  for (const friend of ['.invite-target', '.invite-target + .invite-target', '.invite-target'])
    await tap(friend)
  control('发送邀请').click()
  await settle()
  expect(text()).toContain('已发出 1 个邀请')
  await tap('[aria-label="关闭邀请"]')
  // `find` ends with an array search, so an element that isn't there gives undefined and not null.
  expect(find('invite-dialog')).toBeUndefined()
})

test('a teammate’s volume opens where the coach leaves the focus, follows its slider and goes away', async () => {
  const { voice, peerId } = await show(views.RoomView)
  // The focus must go into a target. The coach would take it back from other elements, which closes the panel.
  let allowed = false
  // Each focus change overwrites `allowed`, so the last one during the tap decides. The panel is
  // looked up inside the event, so it has to be in the page already when the focus arrives.
  const coach = ({ target }: Event) =>
    (allowed = !!find('member-volume-panel')?.contains(target as HTMLElement))
  document.addEventListener('focusin', coach)
  await tap('member-volume')
  // Removed right after the tap, so that later focus changes can't alter the result.
  document.removeEventListener('focusin', coach)
  expect(allowed).toBe(true)

  const slider = find('member-volume-panel')!.querySelector('input')!
  slider.value = '60'
  // Setting `value` alone fires no event, and the slider's handler would never run.
  slider.dispatchEvent(new Event('input', { bubbles: true }))
  // Reads the volume from the voice model, which proves that the slider changed more than its own
  // position.
  expect(voice.participantVolume(peerId)).toBe(60)
  // The same button closes the panel that it opened.
  await tap('member-volume')
  expect(find('member-volume-panel')).toBeUndefined()
})

test('push-to-talk is chosen, its key recorded, and the user heard while it is held', async () => {
  // Both components are in one scene and share its scope, so the mode chosen in the settings also
  // applies in the voice bar.
  const scope = await show({ view: () => [h(VoiceSettings), h(VoiceBar)] })
  // The order counts: open the choice of mode, pick push-to-talk, then tap the key field so that
  // it records the next key.
  for (const what of ['voice-mode', '按键说话', 'voice-key']) await tap(what)
  // Goes to the key field itself, which then shows the code 'KeyT' as 'T'.
  find('voice-key')!.dispatchEvent(new KeyboardEvent('keydown', { code: 'KeyT', bubbles: true }))
  // Recording a key and holding it are separate: this call holds the key in the demo until the one
  // with false lets it go.
  scope.pressKey(true)
  await settle()
  expect([find('voice-key')!.textContent.trim(), text()]).toEqual([
    'T',
    expect.stringContaining('我 正在说话'),
  ])
  // The text has to be read before this, because the sign of speaking goes away with the key.
  scope.pressKey(false)
  await settle()
  expect(text()).not.toContain('正在说话')
})

test('the lobby’s search leaves the room that it names', async () => {
  await show(views.LobbyView)
  const field = find<HTMLInputElement>('.filters input[type="search"]')!
  field.value = '小镇'
  field.dispatchEvent(new Event('input', { bubbles: true }))
  // Polled, because the rooms that don't match may stay in the page for a moment after the input.
  await expect.poll(() => document.querySelectorAll('.rooms .room').length).toBe(1)
  expect(find('.rooms .room')?.textContent).toContain('小橘')
})

test('a friend’s chat opens from the list, and the friend’s card from the chat', async () => {
  // Not the entry in `views`, because that one leaves `overview` false, which stands for the tour
  // of a room.
  await show({ view: SocialView, overview: true })
  await tap('[aria-label="好友"]')
  expect(find('[aria-label="添加好友"]')).toBeTruthy()
  await tap('.friend-main')
  // The selector starts at the chat panel, so this tap fails unless the one before has opened the
  // chat.
  await tap('.chat-panel .stream .message-avatar[aria-label="查看小橘的资料"]')
  expect(find('.player-profile-card')?.textContent).toContain('小橘')
})

test('the theme stays as it is', async () => {
  // There is no `expect` here, because the hook after each test checks for saved settings and
  // fails if the tap has stored a theme.
  await show(views.ThemeToggle)
  await tap('[aria-label="外观：亮色"]')
})
