import type { DepartedMember } from '@vostrala/api/records/rooms'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { OverlayState } from '../../../bridge'
import { api } from '../../core/api'
import { diagnosticsVisible } from '../../core/diagnostics-mode'
import { setActiveRoom } from '../../seat'
import { finishRoomOnboarding, roomOnboardingOpen } from '../../teaching'
import { useMatchCapture } from '../capture'
import { storeRoomDetail } from '../gate/join'
import { PlayerDialog, roomSocial } from '../model/neighbours.fixture'
import {
  holdNext,
  hostedRoom,
  match,
  ME,
  member,
  pass,
  refusal,
  seatedRoom,
  useRoomStage,
  visitedRoom,
} from '../model/room.fixture'
import RoomLoading from './RoomLoading.vue'
import RoomPage from './RoomPage.vue'

vi.mock('../../voice', () => import('../model/neighbours.fixture'))
vi.mock('../../chat', async (actual) => ({
  ...(await actual<object>()),
  ...(await import('../model/neighbours.fixture')),
}))
vi.mock('../capture', async () => {
  const capture = (await import('vue')).reactive({ roomId: null, phase: 'idle', error: '' })
  return { useMatchCapture: () => capture }
})

const stage = useRoomStage(RoomPage)

const text = (selector = 'body') =>
  document.querySelector(selector)?.textContent?.replaceAll(/\s+/g, ' ').trim()
const buttons = (name: string) =>
  [...document.querySelectorAll('button')].filter(
    (button) => button.textContent?.trim() === name || button.getAttribute('aria-label') === name,
  )
/** Clicks the last button with this name, because the buttons of a dialog come after those of the page. */
async function press(name: string) {
  buttons(name).at(-1)!.click()
  await pass()
}

test('loading, failed, closed: one sentence each, and a failure can be tried again', async () => {
  const answer = holdNext(stage.server.get)
  await stage.open(visitedRoom({ status: 'closed', closed_reason: '活动结束了' }))
  expect(text()).toMatch(/^返回大厅\s*正在获取房间信息…$/)
  answer.reject(refusal(503, '服务暂时不可用'))
  await pass()
  expect(text('[role=alert]')).toContain('服务暂时不可用')
  await press('重试')
  expect(text()).toMatch(/^返回大厅\s*活动结束了$/)
})

test.each([
  [true, '需要 10 积分', '已在其他房间', true],
  [false, '需要 10 积分', '积分不符', true],
  [false, '', '进入房间', false],
])(
  'a visitor who sits elsewhere (%s), points "%s": %s',
  async (elsewhere, points_join_error, label, disabled) => {
    if (elsewhere) setActiveRoom({ id: 3, title: '别处' })
    await stage.open(visitedRoom({ has_password: true, points_join_error }))
    expect(buttons(label)).toMatchObject([{ disabled }])
    expect([...buttons('启动游戏'), ...buttons('新手引导')]).toMatchObject([
      { disabled: true },
      { disabled: true },
    ])
    expect(document.querySelectorAll('.member, .head-strip, .exit')).toHaveLength(0)
    expect(text()?.includes('你仍在「别处」')).toBe(elsewhere)
    expect(text()?.includes('延迟优先')).toBe(!elsewhere)
  },
)

test('the progress can be sent to the background, and cancelling it asks first', async () => {
  await stage.open(seatedRoom())
  await press('取消进入')
  expect(text('dialog')).toContain('退出这间房？')
  expect(stage.server.leave).not.toHaveBeenCalled()
  await press('取消')
  expect(document.querySelector('dialog')).toBeNull()
})

test('what was being written and asked about one room is gone with it', async () => {
  await stage.enter(hostedRoom({ notice: '带盾来' }))
  await press('编辑')
  await press('退出房间')
  await stage.open(visitedRoom({ id: 8, title: '海岛' }))
  expect(text('h1')).toBe('海岛')
  expect(document.querySelectorAll('textarea, dialog')).toHaveLength(0)
})

test('after a failed lease a seated user can try again at once', async () => {
  stage.network.server.lease.mockRejectedValueOnce(refusal(503))
  await stage.open(seatedRoom())
  await press('重试连接')
  await stage.tell()
  expect(text('.facts')).toContain('房间网络已建立')
  expect(buttons('重试连接')).toEqual([])
})

test('nobody has to wait for a network that stops slowly; one that would not stop can be tried again', async () => {
  await stage.enter(seatedRoom())
  const stopping = holdNext<OverlayState>(stage.network.main.stop)
  await press('退出房间')
  await press('退出房间')
  await press('关闭')
  expect(document.querySelector('dialog')).toBeNull()
  stopping.reject(new Error('停不下来'))
  await stage.tell({ phase: 'failed' })
  // The server's data now says that the user isn't in the room.
  storeRoomDetail(visitedRoom())
  await pass()
  expect(text('.facts')).toContain('连接未能停止')
  await press('退出房间')
  await press('退出房间')
  expect([stage.path(), stage.server.leave.mock.calls]).toEqual(['/lobby', [[7]]])
})

test.each([
  ['a member', seatedRoom(), [0, 0, 0], false],
  ['the host', hostedRoom(), [1, 1, 1], false],
  ['the host of a cloud room', hostedRoom({ mode: 'cloud' }), [1, 0, 1], false],
  [
    'a member whose cloud host is away',
    seatedRoom({ mode: 'cloud', members: [member(ME)] }),
    [0, 0, 0],
    true,
  ],
  ['a member whose host is just missing', seatedRoom({ members: [member(ME)] }), [0, 0, 0], false],
])('what %s sees of the others', async (_case, room, counts, away) => {
  await stage.enter(room)
  expect(['静音', '转让房主', '移出房间'].map((name) => buttons(name).length)).toEqual(counts)
  expect(text('.members')?.includes('房主 · 已离席')).toBe(away)
})

test.each(['解除全员静音', '禁止自行解麦', '静音', '锁车门'])(
  'a double click on %s changes one thing once, however fast the server is',
  async (name) => {
    const change = vi.fn(async () => {})
    Object.assign(roomSocial, { togglePolicy: change, toggleMember: change })
    vi.spyOn(api, 'lockRoom').mockImplementation(change)
    await stage.enter(hostedRoom({ voice_mute_all: true, voice_allow_unmute: true }))
    const [control] = buttons(name)
    for (const detail of [1, 2]) {
      control!.dispatchEvent(new MouseEvent('click', { detail }))
      await pass()
    }
    expect(change).toHaveBeenCalledOnce()
  },
)

test('a double click on 解除全员静音 does not start the tour, whose button takes its place', async () => {
  await stage.enter(hostedRoom({ voice_mute_all: true }))
  finishRoomOnboarding()
  buttons('新手引导')[0]!.dispatchEvent(new MouseEvent('click', { detail: 2 }))
  expect(roomOnboardingOpen.value).toBe(false)
})

test('a refused kick stays in its dialog; the ban is chosen; who came before a late answer stays on the list', async () => {
  const kick = vi.spyOn(api, 'kickRoomMember').mockRejectedValueOnce(refusal(400, '踢不动'))
  kick.mockResolvedValueOnce(hostedRoom({ members: [member(ME)] }))
  await stage.enter(hostedRoom())
  stage.server.rooms.set(7, hostedRoom({ members: [member(ME), member(3)] }))
  await press('移出房间')
  await press('踢出')
  expect(text('dialog')).toContain('踢不动')
  await press('踢出并禁止再次加入')
  expect(kick.mock.calls).toEqual([
    [7, 2, false],
    [7, 2, true],
  ])
  expect(document.querySelector('dialog')).toBeNull()
  expect(text('.members')).not.toContain('玩家2')
  expect(text('.members')).toContain('玩家3')
})

test("a click on a member's picture opens their card", async () => {
  const card = vi.spyOn(PlayerDialog, 'render')
  await stage.enter(seatedRoom())
  document.querySelector<HTMLElement>('.member .player-avatar')!.click()
  await pass()
  expect(card).toHaveBeenCalled()
})

test('a switch moves only after its confirmation', async () => {
  await stage.enter(seatedRoom())
  const relay = document.querySelector<HTMLInputElement>('[role=switch][aria-label=增强连接]')!
  for (const [answer, on] of [
    ['取消', false],
    ['开启', true],
  ] as const) {
    relay.click()
    await pass()
    await press(answer)
    expect(relay.checked).toBe(on)
  }
  expect(stage.network.server.lease).toHaveBeenLastCalledWith(7, { force_relay: true })
})

test('technical details wait for the diagnostics mode; only what can be mended has a button', async () => {
  await stage.enter(seatedRoom())
  await stage.tell({
    commands: { core: '', peers: 'netcli peers', nettest: '' },
    diagnostics: [
      { code: 'helper_unavailable', severity: 'error', message: '服务没了', fixable: false },
      { code: 'backend_missing', severity: 'error', message: '组件没了', fixable: true },
    ],
  })
  const shown = () =>
    ['入网协议', 'netcli peers', 'RTT 延迟', '服务没了'].map((word) => text()?.includes(word))
  expect(shown()).toEqual([false, false, false, false])
  diagnosticsVisible.value = true
  await pass()
  expect(shown()).toEqual([true, true, true, true])
  // The notice has this button too, because the panel may be out of sight.
  expect([buttons('修复组网服务').length, buttons('恢复组网组件').length]).toEqual([0, 2])
})

test('those who left are asked for with every change of the roster; a failure and a late answer change nothing', async () => {
  const left = { members: [{ user_id: 3, nickname: '走了' } as DepartedMember] }
  await stage.enter(seatedRoom())
  const change = (...ids: number[]) => (
    storeRoomDetail(seatedRoom({ members: ids.map((id) => member(id)) })),
    pass()
  )

  const late = holdNext(stage.server.departed)
  await change(1, 2, 3)
  stage.server.departed.mockResolvedValueOnce(left)
  await change(1, 2)
  late.resolve({ members: [] })
  await pass()
  stage.server.departed.mockRejectedValueOnce(refusal(503))
  await change(1)
  await press('离开的人')
  expect(text('dialog')).toContain('走了')

  await change(1, 3)
  expect([document.querySelector('dialog'), buttons('离开的人')]).toEqual([null, []])
})

test('a running recording keeps its card and its match, whatever the server offers', async () => {
  const current_match = match(1, { status: 'finished', home_score: 2, next_match_id: 2 })
  await stage.enter(hostedRoom({ event_id: 4, current_match }))
  expect(text('.match')).toBe('第1轮 · 红 vs 待定 · 已结束 · 2 : 0')
  expect(text('.recording-card')).toBeUndefined()
  Object.assign(useMatchCapture(), { roomId: 7, phase: 'recording', sourceName: '游戏' })
  await pass()
  expect(text('.recording-card')).toContain('采集来源：游戏 · 服务端正在录制')
  expect([...buttons('停止推流'), ...buttons('更换场次'), ...buttons('切到下一场')]).toMatchObject([
    { disabled: false },
    { disabled: true },
    { disabled: true },
  ])
})

test('the progress names its steps, counts the wait from 5 s on, and takes Escape only when it may', async () => {
  const dialog = mount(RoomLoading, { props: { title: '正在进入', stage: 1, detail: '增强连接' } })
  const escape = () =>
    document.querySelector('dialog')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  expect(text('ol')).toBe('✓确认房间，已完成2准备网络，进行中3建立连接，等待中')
  await pass(4000)
  expect(text('.status')).toBe('增强连接')
  await pass(71_000)
  expect(text('.status')).toBe('增强连接 · 已等待 1 分 15 秒')
  escape()
  await dialog.setProps({ dismissible: true })
  escape()
  expect(dialog.emitted('dismiss')).toHaveLength(1)
  dialog.unmount()
})
