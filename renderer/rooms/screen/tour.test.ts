import { expect, test, vi } from 'vitest'
import { h, provide, reactive, ref } from 'vue'
import { findTeachingElements, teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas } from '../../teaching/schemas'
import { member, pass, seatedRoom, useRoomStage } from '../model/room.fixture'
import RoomView from './RoomView.vue'

vi.mock('../../voice', () => import('../model/neighbours.fixture'))
vi.mock('../../chat', () => import('../model/neighbours.fixture'))

const roster = [member(-1), member(-2, { role: 'host' }), member(-3)]
const supplied = { startGame: vi.fn(), openRoomChat: vi.fn() }

/** As little as a tour gives: the schema's defaults as refs, actions that throw, and a few demo values over them. */
function demoModel() {
  const { fields, actions } = teachingModelSchemas.RoomView
  const refuse = (name: string) => () => {
    throw new Error(`${name} is closed in a tour`)
  }
  const values = {
    ...structuredClone(fields),
    room: seatedRoom({ id: -77, host_user_id: -2, members: roster }),
    roster,
    session: { id: -1 },
    hasSeat: true,
    connected: true,
    backgroundRoom: false,
    diagnosticsVisible: false,
    networkLatencyFirst: false,
    launchable: { state: 'ready', via: 'steam' },
    state: { phase: 'online', virtualIp: '10.77.0.2', peers: [], diagnostics: [] },
  }
  return {
    ...Object.fromEntries(actions.map((name) => [name, refuse(name)])),
    ...Object.fromEntries(Object.entries(values).map(([name, value]) => [name, ref(value)])),
    route: { fullPath: '/room/teaching' },
    notice: reactive({ current: ref(null), pause() {}, resume() {}, dismiss() {} }),
    voice: { participantVolume: () => 100 },
    roomTeams: reactive({ teams: [], snapshot: {}, pending: ref(false), error: ref(''), teamId: () => 0 }),
    startGame: supplied.startGame,
    openRoomChat: supplied.openRoomChat,
    displayName: () => '队友',
    gameName: () => '方块',
    points: () => '0',
    rungLabel: () => '',
    memberLatency: () => null,
    memberGrade: () => null,
    memberNodeGrade: () => null,
    memberMeasuring: () => true,
    memberSignalLabel: () => '队友的网络',
    canTestMember: () => false,
    memberSpeaking: () => false,
    memberVoice: () => 'muted',
    memberVoiceLabel: () => '已闭麦',
  }
}

const scope = { id: 'tour', person: () => undefined, model: demoModel } as unknown as TeachingScope
const stage = useRoomStage({
  setup() {
    provide(teachingScopeKey, scope)
    return () => h(RoomView)
  },
})

test('on demo data the screen marks what the coach points at, obeys its clicks and asks the server nothing', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch')
  await stage.go('/room/teaching')
  const names =
    'room-actions launch-game invite-button room-chat room-members self-member team-picker member-volume'
  expect(names.split(' ').filter((name) => findTeachingElements([name], 'tour').length !== 1)).toEqual([])

  for (const target of findTeachingElements(['launch-game', 'room-chat', 'member-volume'])) target.click()
  await pass(1000)
  expect(supplied.startGame).toHaveBeenCalledOnce()
  expect(supplied.openRoomChat).toHaveBeenCalledOnce()
  expect(findTeachingElements(['member-volume-panel'], 'tour')).toHaveLength(1)
  for (const call of [fetch, stage.server.get, stage.server.departed]) expect(call).not.toHaveBeenCalled()
})
