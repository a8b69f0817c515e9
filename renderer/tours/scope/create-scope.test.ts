/*
 * Tests the demo scope without the real views: its models, the state that each step starts from,
 * the talk key, and what remains after its end. The last test covers the router that a tour
 * provides to its subtree. Most of the tests call the scope directly and read its refs, so they
 * need no mounted component.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, h, type Ref } from 'vue'
import { createMemoryHistory, createRouter, RouterLink, useRoute } from 'vue-router'
import { SELF } from '../demo/people'
import { createTeachingScope } from './create-scope'
import { provideTeachingRouter } from './router'

/**
 * The default is evaluated at each call, so `lobby()` without an argument uses a new scope.
 */
const lobby = (scope = createTeachingScope()) => scope.model('LobbyView', {})
const call = (member: unknown) => (member as () => void)()

test.each([
  ['a name that the view has no right to', '教学模型缺少字段 LobbyView.rooms', () => lobby().rooms],
  [
    'an action that isn’t part of the tour',
    '教学场景未开放 LobbyView.openMatch',
    () => call(lobby().openMatch),
  ],
  ['a notice about the microphone', '教学场景未开放此操作', () => createTeachingScope().voice.notify()],
  [
    'a view that no tour shows',
    '界面模型 HelpView',
    () => createTeachingScope().model('HelpView' as never, {}),
  ],
])('%s fails loudly', (_case, message, use) => {
  // `use` runs inside `expect`, so that its error is caught there. `toThrow` accepts a part of the
  // message, which is why the row for `HelpView` can leave out the beginning.
  expect(use).toThrow(message)
})

test('two models of one view keep their own fields', () => {
  const scope = createTeachingScope()
  const [one, other] = [lobby(scope), lobby(scope)] as { filterTags: Ref<string[]>; matches: Ref<string[]> }[]
  one!.filterTags.value.push('建筑')
  one!.matches.value.push('房间')
  // The third value comes from a new scope. It shows that the pushes didn't reach the schema's
  // defaults either.
  expect([other!.filterTags.value, other!.matches.value, lobby().matches]).toMatchObject([
    [],
    [],
    { value: [] },
  ])
})

test.each([
  // Each row holds the step, whether the microphone is on, its mode, and the name of the voice channel.
  ['welcome', false, 'off', '公共语音'],
  ['volume', true, 'off', '公共语音'],
  ['activation', true, 'off', 'A队'],
  ['key', true, 'push-to-talk', 'A队'],
])('the step %s starts from its own state, whatever came before', (step, mic, mode, channel) => {
  const scope = createTeachingScope()
  const { state, voice } = scope
  for (const flag of [state.chatOpen, state.inviting, state.pressed, state.recording]) flag.value = true
  state.talkKey.value = 'KeyT'
  state.messages.value = []
  // Volumes are kept between 0 and 200, so 250 becomes 200.
  voice.setParticipantVolume(-2, 250)
  expect(voice.participantVolume(-2)).toBe(200)

  scope.prepare(step)
  expect([state.mic.value, state.mode.value, voice.channelName.value]).toEqual([mic, mode, channel])
  expect([state.chatOpen, state.inviting, state.pressed, state.recording].some(({ value }) => value)).toBe(
    false,
  )
  // The talk key outlasts `prepare`, while the messages and the volumes return to their defaults.
  expect([state.talkKey.value, state.messages.value.length, voice.participantVolume(-2)]).toEqual([
    'KeyT',
    3,
    100,
  ])
})

test('the demo user is heard while the talk key is held, and never while deafened', async () => {
  const scope = createTeachingScope()
  const { voice, state } = scope
  const heard = () => voice.isSpeaking(SELF)
  scope.prepare('key')
  expect(heard()).toBe(false)
  scope.pressKey(true)
  expect(heard()).toBe(true)
  // Deafening turns the microphone off but leaves the key pressed. Turning the microphone on again
  // also ends the deafening, so the user is heard at once without a new key press.
  await voice.setDeaf(true)
  expect([heard(), state.mic.value]).toEqual([false, false])
  await voice.toggleMic(true)
  expect([heard(), voice.deafened.value]).toEqual([true, false])

  // Releasing the key leaves the microphone on. The next press is ignored because a key is being
  // recorded, so `pressed` stays false and nobody is heard.
  scope.pressKey(false)
  state.recording.value = true
  scope.pressKey(true)
  expect(heard()).toBe(false)
})

test('after its end a scope builds no model and changes nothing', async () => {
  const scope = createTeachingScope()
  scope.state.chatOpen.value = true
  const { openClub, clubId } = scope.model('ClubsView', {}) as {
    openClub(id: number): void
    clubId: Ref<number>
  }
  // `dispose` itself closes the chat. The calls after it would otherwise change the microphone,
  // the mode and the club, so their first values show that all three were ignored.
  scope.dispose()
  await scope.voice.toggleMic(true)
  scope.prepare('key')
  openClub(-11)
  expect([scope.state.mic.value, scope.state.mode.value, clubId.value]).toEqual([false, 'off', -10])
  expect(scope.state.chatOpen.value).toBe(false)
  expect(() => lobby(scope)).toThrow('教学场景已结束')
})

test('below a tour the route and the links are those of its own router', async () => {
  const routerAt = async (path: string) => {
    const router = createRouter({
      history: createMemoryHistory(),
      routes: [{ path: '/:rest(.*)*', component: {} }],
    })
    await router.push(path)
    return router
  }
  const [outer, inner] = [await routerAt('/profile'), await routerAt('/lobby')]
  const View = defineComponent(() => {
    const route = useRoute()
    return () => [h('p', route.path), h(RouterLink, { to: '/clubs' })]
  })
  const Scene = defineComponent(() => {
    provideTeachingRouter(inner)
    return () => h(View)
  })
  const page = mount(Scene, { global: { plugins: [outer] } })
  expect(page.get('p').text()).toBe('/lobby')
  // Navigation is asynchronous, so the new path is polled for. The outer router must stay where it
  // was.
  await page.get('a').trigger('click')
  await expect.poll(() => page.get('p').text()).toBe('/clubs')
  expect(outer.currentRoute.value.path).toBe('/profile')
  page.unmount()
})
