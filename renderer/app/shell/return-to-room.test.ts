import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, reactive, shallowRef } from 'vue'
import { initialOverlayState, type OverlayState } from '../../../bridge'
import { resetAccountData, useAccount } from '../../core/data'
import { cancelJoinAttempt, cancelledJoinRoomId, exitingRoom, setActiveRoom } from '../../seat'
import { useReturnToRoom } from './return-to-room'

const route = reactive({ name: 'lobby', params: { id: '' } })
const push = vi.fn()
vi.mock('vue-router', () => ({ useRoute: () => route, useRouter: () => ({ push }) }))
const state = shallowRef<OverlayState>(initialOverlayState)
vi.mock('../../seat/overlay-client', () => ({ useOverlay: () => ({ state }) }))

const room = effectScope().run(useReturnToRoom)!
beforeEach(resetAccountData)

const online = { phase: 'online', roomId: '3', virtualIp: '10.0.0.2' } as const

test('shown while the user is in a room and looks at something else', () => {
  expect(room.value).toBeNull()
  setActiveRoom({ id: 3, title: '开荒' })
  expect(room.value).not.toBeNull()
  Object.assign(route, { name: 'room', params: { id: '4' } })
  room.value!.open()
  expect(push).toHaveBeenCalledWith({ name: 'room', params: { id: 3 } })
  route.params.id = '3'
  expect(room.value).toBeNull()
  route.name = 'lobby'
})

test.each<[string, Partial<OverlayState>, boolean, string, string, string]>([
  ['connected', online, false, 'good', '返回房间', '10.0.0.2'],
  ['by a relay', { ...online, forcedRelay: true }, false, 'good', '返回房间', '10.0.0.2（增强连接）'],
  ['without an address', { ...online, virtualIp: null }, true, 'good', '正在重新连接', '已连接'],
  ['in another room', { ...online, roomId: '4' }, true, 'good', '正在重新连接', '10.0.0.2'],
  [
    'by a second way',
    { ...online, phase: 'degraded', rung: 1, rungName: 'udp-relay' },
    false,
    'warn',
    '返回房间',
    '10.0.0.2（已切换到中继连接）',
  ],
  ['degraded on the first way', { ...online, phase: 'degraded' }, false, 'warn', '返回房间', '10.0.0.2'],
  ['connecting', { phase: 'connecting' }, true, 'warn', '正在连接', '正在连接'],
  [
    'failed, and tried again',
    { phase: 'failed', errorClass: 'backend_missing' },
    true,
    'bad',
    '正在恢复连接',
    '正在恢复连接',
  ],
  [
    'failed, until the user has done something',
    {
      phase: 'failed',
      errorClass: 'backend_missing',
      diagnostics: [{ code: 'backend_missing', severity: 'error', message: '', fixable: true }],
    },
    false,
    'bad',
    '等待你处理',
    '等待你处理',
  ],
  ['off, and about to be brought back', {}, true, 'idle', '正在重新连接', '正在重新连接'],
  [
    'given up',
    { phase: 'failed', errorClass: 'status_recovery_exhausted' },
    false,
    'bad',
    '自动恢复未成功，请重试',
    '自动恢复未成功，请重试',
  ],
])('%s', (_case, network, working, tone, label, text) => {
  setActiveRoom({ id: 3, title: '开荒' })
  state.value = { ...initialOverlayState, ...network }
  expect(room.value).toMatchObject({ working, tone, label, tooltip: `返回「开荒」 · ${text}` })
})

test('nobody brings back what another device or the user has to; the way back connects again', () => {
  state.value = initialOverlayState
  useAccount().currentActiveRoom = { id: 3, title: '开荒' }
  expect(room.value).toMatchObject({
    working: false,
    label: '返回房间',
    tooltip: '返回「开荒」 · 网络未连接，返回后会自动连接',
  })

  void cancelJoinAttempt(3)
  expect(room.value).toMatchObject({
    working: false,
    label: '重试连接',
    tooltip: '返回「开荒」 · 连接已停止',
  })
  exitingRoom.value = true
  expect(room.value).toMatchObject({ working: false, label: '返回房间', tooltip: '返回「开荒」' })
  room.value!.open()
  expect(cancelledJoinRoomId.value).toBe(3)
  exitingRoom.value = false
  room.value!.open()
  expect(cancelledJoinRoomId.value).toBe(null)
})
