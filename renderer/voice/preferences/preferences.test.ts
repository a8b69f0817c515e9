import { afterEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { voiceErrorText } from '../error-text'
import { useParticipantVolumes } from './participant-volumes'
import { readVoicedRooms, rememberVoicedRoom, wasRoomVoiced } from './voiced-rooms'

afterEach(() => localStorage.clear())

/** Loads the settings again, as at the start of the page. */
function loadSettings() {
  vi.resetModules()
  return import('./settings')
}

test.each([
  ['gateThreshold', '-5', -10],
  ['gateThreshold', '-50.6', -51],
  ['gateThreshold', 'loud', -50],
  ['inputVolume', '', 100],
  ['outputVolume', '0', 0],
  ['pushToTalkKey', 'F13', 'KeyV'],
  ['pushToTalkKey', 'MouseBack', 'MouseBack'],
  ['micOnJoin', 'sometimes', 'never'],
  ['micWasOn', '1', true],
  ['inputDevice', '', 'default'],
] as const)('%s stored as "%s" reads as %s', async (name, stored, read) => {
  localStorage.setItem(`vostrala.voice.${name}`, stored)
  expect((await loadSettings())[name].value).toBe(read)
})

test('settings survive a restart, and ask for processing only when there is something to do', async () => {
  const before = await loadSettings()
  expect(before.voiceProcessingConfig()).toBe(null)
  before.inputVolume.value = 99
  before.micWasOn.value = true
  const after = await loadSettings()
  expect(after.micWasOn.value).toBe(true)
  expect(after.voiceProcessingConfig()).toStrictEqual({
    denoise: false,
    gate: 'off',
    openDb: -50,
    gain: 0.99,
  })
  after.gateMode.value = 'push-to-talk'
  after.pushToTalkPressed.value = after.pushToTalkSuspended.value = true
  expect(after.voiceProcessingConfig()).toMatchObject({ gate: 'off', transmit: false })
})

test("members' volumes belong to the account, and only sound entries are kept", () => {
  const key = 'vostrala.voice.participantVolumes.1'
  localStorage.setItem(key, JSON.stringify({ 2: 250, 3: 49.6, '04': 10, 5: '10', '-6': 10 }))
  const userId = ref<number | null>(1)
  const { volumes, participantVolume, setParticipantVolume } = useParticipantVolumes(() => userId.value)
  expect(volumes.value).toEqual({ 2: 200, 3: 50 })
  for (const [member, volume] of [
    [2, 100],
    [1, 50],
    [4, NaN],
    [0, 50],
    [7, -3],
  ] as const)
    setParticipantVolume(member, volume)
  expect(JSON.parse(localStorage.getItem(key)!)).toEqual({ 3: 50, 7: 0 })
  expect(participantVolume(7)).toBe(0)
  for (userId.value of [9, null]) expect(participantVolume(7)).toBe(100)
})

test('the latest twenty rooms with voice are known, unless the list cannot be read', () => {
  for (let id = 1; id <= 21; id++) [id, id].forEach(rememberVoicedRoom)
  expect([readVoicedRooms()!.length, wasRoomVoiced(1), wasRoomVoiced(2)]).toEqual([20, false, true])
  localStorage.setItem('vostrala.voice.voicedRooms', '[1,')
  expect(wasRoomVoiced(1)).toBe(null)
})

test.each([
  [new DOMException('', 'NotAllowedError'), '没有麦克风权限，请在系统设置中允许访问'],
  ['Requested device not found', '没有检测到麦克风，请连接麦克风或耳机后重试'],
  [new Error('Device in use'), '麦克风无法启动，可能正被其他程序占用，请关闭后重试'],
  [{ name: 'OverconstrainedError' }, '当前麦克风不可用，请在语音设置中换一个设备'],
  [new TypeError('Failed to fetch'), '无法连接语音服务，请稍后重试'],
  [new Error('网络连接失败，请检查网络后重试'), '无法连接语音服务，请稍后重试'],
  [new Error('Cancelled publication by calling unpublish'), '麦克风未成功发布，请等待语音连接恢复后重试'],
  [new Error('could not establish pc connection'), '无法连接语音服务，请稍后重试'],
  [new Error('你不在房间里'), '你不在房间里'],
  [new Error('Element is closed'), '语音操作失败'],
  [null, '语音操作失败'],
])('%s is told as %s', (error, text) => expect(voiceErrorText(error)).toBe(text))
