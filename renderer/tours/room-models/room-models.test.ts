import { beforeEach, expect, test } from 'vitest'
import { proxyRefs, type ShallowUnwrapRef } from 'vue'
import type { useConversationView } from '../../chat/panel/conversation-view'
import type { useSocialModel } from '../../chat/social/model/social-model'
import type { useVoiceSettings } from '../../profile/settings/voice/voice-settings-model'
import type { TeachingView } from '../../teaching/schemas'
import { createTeachingScope } from '../scope/create-scope'
import type { TourScope } from '../scope/world'

let scope: TourScope
beforeEach(() => void (scope = createTeachingScope()))

/** Returns the demo model as the view reads it, with unwrapped refs. */
const model = <Live extends object>(view: TeachingView, props = {}) =>
  proxyRefs(scope.model(view, { props })) as ShallowUnwrapRef<Live>
const openChat = (conversationId: number) =>
  model<ReturnType<typeof useConversationView>>('ChatPanel', { conversationId })

const ROOM = -770
const DIRECT = -771

test('a message goes to its own conversation, and a blank draft nowhere', () => {
  const [room, sameRoom, direct, otherDirect] = [ROOM, ROOM, DIRECT, DIRECT].map(openChat)
  const lengths = () => [room, sameRoom, direct, otherDirect].map((chat) => chat!.list.length)
  scope.state.chatDraft.value = ' \n'
  room!.send()
  expect(lengths()).toEqual([3, 3, 3, 3])

  scope.state.chatDraft.value = ' 来了 '
  room!.send()
  expect(room!.list.at(-1)).toMatchObject({ id: -203, seq: 4, conversation_id: ROOM, body: ' 来了 ' })
  expect([lengths(), room!.draft]).toEqual([[4, 4, 3, 3], ''])

  scope.state.chatDraft.value = '好'
  direct!.send()
  scope.prepare('chat')
  expect(lengths()).toEqual([3, 3, 4, 3])
})

test.each([
  ['a key', true, 'KeyT', 'KeyT'],
  ['a key that can’t be the talk key', true, 'BrowserBack', 'KeyV'],
  ['a key while none is asked for', false, 'KeyT', 'KeyV'],
])('the recorder and %s', (_case, recording, code, talkKey) => {
  scope.state.recording.value = recording
  const event = new KeyboardEvent('keydown', { code, cancelable: true })
  model<ReturnType<typeof useVoiceSettings>>('VoiceSettings').recordTalkKey(event)
  const taken = talkKey === code
  expect([scope.state.talkKey.value, event.defaultPrevented]).toEqual([talkKey, taken])
  expect(scope.state.recording.value).toBe(recording && !taken)
})

test.each([
  ['off', '', '点测试麦克风，说几句话看看', undefined],
  ['off', 'testing', '音量条变绿，表示声音正在发出去', true],
  ['push-to-talk', '', '点击测试麦克风，再按住 V 说话', undefined],
  ['push-to-talk', 'testing', '等待按住 V，观察音量条是否变绿', false],
  ['push-to-talk', 'testing pressed', '已检测到按住 V，音量条变绿表示测试音频通过', true],
  ['push-to-talk', 'testing pressed recording', '正在更改说话按键，完成后再测试', false],
] as const)('with %s and %j the meter says %s', (mode, facts, hint, open) => {
  const settings = model<ReturnType<typeof useVoiceSettings>>('VoiceSettings')
  scope.state.mode.value = mode
  scope.state.pressed.value = facts.includes('pressed')
  scope.state.recording.value = facts.includes('recording')
  if (facts.includes('testing')) void settings.toggleTest()
  expect([settings.meterHint, settings.liveLevel?.open]).toEqual([hint, open])
})

test.each([
  ['the room tour', false, false, 'room', ['room', 'club', 'direct']],
  ['the software tour', true, false, 'club', ['club', 'direct']],
  ['its step about people', true, true, 'direct', ['club', 'direct']],
])('in %s the social layer opens on its conversation', (_tour, overview, profileCard, first, listed) => {
  scope.presentation.overview.value = overview
  scope.presentation.profileCard.value = profileCard
  const social = model<ReturnType<typeof useSocialModel>>('SocialView')
  expect([social.current?.kind, social.filteredConversations.map(({ kind }) => kind)]).toEqual([
    first,
    listed,
  ])
  social.search = ' 小橘 '
  expect(social.filteredConversations.map(({ kind }) => kind)).toEqual(['direct'])
})
