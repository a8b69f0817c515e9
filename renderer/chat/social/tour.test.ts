import { config, DOMWrapper } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { isRef, ref } from 'vue'
import { findTeachingElements, teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas, type TeachingView } from '../../teaching/schemas'
import { settle, show, signIn } from './social.fixture'
import SocialView from './SocialView.vue'

vi.mock('../panel/ChatPanel.vue', () => ({ default: { render: () => null } }))

const page = new DOMWrapper(document.body)
const friends = [{ user_id: -2, presence: 'online', remark: '', group_name: '我的好友' }]
const room = { id: -1, kind: 'room', room_id: -1, unread: 0 }
const expanded = ref(true)
const section = ref('messages')
const sayings =
  'displayName presenceText sectionSearchPlaceholder conversationLabel conversationSummary kindOf timeOf'
const denials = 'isOnline isServiceSteward hasMention isKeptInFilter recordSocialInteraction'
const each = (names: string, value: unknown) =>
  Object.fromEntries(names.split(' ').map((name) => [name, value]))

const demo: Partial<Record<TeachingView, object>> = {
  SocialView: {
    ...each(sayings, () => '小橘'),
    ...each(denials, () => false),
    ...each('friendList filteredFriends', friends),
    ...each('roomSelected currentRoomActive isMac presenceLoaded', true),
    expanded,
    section,
    selectSection: (next: string) => (section.value = next),
    activeRoom: { id: -1, title: '小镇' },
    current: room,
    filteredConversations: [room],
    friendGroups: [['我的好友', friends]],
    iconOf: () => 'door',
    serviceMemberOnline() {},
    chat: { isTemporary: () => false },
    roomSocial: { members: [], isHost: false },
    preferences: { presence_visible: true },
    notice: { current: ref(null) },
  },
  PlayerDialog: {
    ...each('points hours', String),
    ...each('wornMedals ratings', []),
    visible: true,
    profile: { player: { id: -2 }, totals: {}, blocked: false },
  },
}

const refused: string[] = []
afterEach(() => expect(refused.splice(0)).toEqual([]))

/** As strict as a tour: the test fails if a name isn't in the schema or the demo data lacks a called action. */
function model(view: TeachingView) {
  const { fields, actions } = teachingModelSchemas[view]
  const stubs = Object.fromEntries(actions.map((name) => [name, () => void refused.push(name)]))
  const values = Object.entries({ ...fields, ...stubs, ...demo[view] })
  const members = values.map(([name, value]) => [
    name,
    isRef(value) || typeof value === 'function' || (name === 'notice' && value) ? value : ref(value),
  ])
  return new Proxy(Object.fromEntries(members), {
    get: (target, name) =>
      typeof name === 'symbol' || name.startsWith('__') || name in target
        ? target[name]
        : expect.unreachable(`${view} read ${name}`),
  })
}

function showInTour(props = {}) {
  const presentation = { overview: ref(true), compact: ref(true), coachSpace: ref(100) }
  const scope = { id: 'tour', presentation, person() {}, club() {}, model } as unknown as TeachingScope
  return show(SocialView, props, { [teachingScopeKey as symbol]: scope })
}

test('a tour finds what it points at, on demo data and without asking or measuring anything', async () => {
  await signIn()
  const asked = vi.spyOn(globalThis, 'fetch')
  const modal = vi.spyOn(HTMLDialogElement.prototype, 'showModal')
  const observed = vi.spyOn(ResizeObserver.prototype, 'observe')
  await showInTour()
  expect(observed.mock.calls.flat()).not.toContain(page.get('.social-header').element)

  const targets = findTeachingElements(['social-panel', 'room-chat-panel'], 'tour')
  expect(targets[0]).toBe(page.get('.mac[aria-label="社交层"]').element)
  expect(targets[1]).toBe(page.get('.chat-stage').element)
  await page.get('[role="separator"]').trigger('pointerdown')
  await page.get('[aria-label="好友"]').trigger('click')
  expect(page.findAll('[aria-label="添加好友"], .friend-main')).toHaveLength(2)

  await page.get('[aria-label="查看资料"]').trigger('click')
  await settle()
  const card = page.get('dialog[open][data-room-teaching="tour"] .player-profile-card')
  expect(card.findAll('.totals, .friend-action')).toHaveLength(2)
  expect(card.element.parentElement!.style.paddingBottom).toBe('172px')
  expect([modal.mock.calls, asked.mock.calls]).toEqual([[], []])
})

test('in a narrow window a tour closes the page without an action that it refuses', async () => {
  config.global.stubs.transition = false
  await signIn()
  await showInTour({ fullscreenMode: true })
  expanded.value = false
  await expect.poll(() => page.get('aside').attributes('style')).toContain('display: none')
})
