import { describe, expect, test, vi } from 'vitest'
import type { PeerTestReport } from '../../../bridge'
import { control, press, settle, text } from '../../login/as-user.fixture'
import { clearActiveRoom, networkCustomArgs, setActiveRoom } from '../../seat'
import { find, pending, show, texts, useSignedInPage } from '../widgets/shown.fixture'
import CustomArgsDialog from './CustomArgsDialog.vue'
import GameLaunchDialog from './GameLaunchDialog.vue'
import { useNettest } from './nettest-store'
import NettestDialog from './NettestDialog.vue'
import RoomActionDialog from './RoomActionDialog.vue'
import SettleDialog from './SettleDialog.vue'

useSignedInPage()

const cloudHost = { isHost: true, cloud: true }
test.each([
  [{}, '退出房间', '退出这间房？退出后', { 退出房间: 'exit' }],
  [{ cloud: true, hasSuccessor: true }, '退出房间', '退出这间房？退出后', { 退出房间: 'exit' }],
  [{ isHost: true }, '退出房间', '自动解散房间', { 退出房间: 'exit' }],
  [{ isHost: true, hasSuccessor: true }, '退出房间', '自动让位', { 退出并让位: 'exit' }],
  [cloudHost, '解散房间', '空闲 10 分钟', { 解散房间: 'dismiss' }],
  [
    { ...cloudHost, hasSuccessor: true },
    '退出房间',
    '要离开还是解散',
    { 解散房间: 'dismiss', 离开房间: 'exit' },
  ],
  [
    { ...cloudHost, hasSuccessor: true, action: 'dismiss', busy: true },
    '解散房间',
    '解散这间房？',
    { '正在解散…': undefined },
  ],
])('leaving with %j', async (props, title, said, buttons) => {
  const onConfirm = vi.fn()
  show(RoomActionDialog, { action: 'exit', ...props, onConfirm })
  expect([texts('h2'), texts('footer button')]).toEqual([[title], ['取消', ...Object.keys(buttons)]])
  expect(text()).toContain(said)
  for (const name of Object.keys(buttons)) await press(name)
  expect(onConfirm.mock.calls.flat()).toEqual(Object.values(buttons).filter(Boolean))
})

test.each([
  [59, '在线 59 分钟'],
  [60, '在线 1 小时'],
  [125, '在线 2 小时 5 分钟'],
])('a stay of %i minutes', (minutes, said) => {
  const new_medals = [{ name: '常客', description: '累计 600 经验' }]
  show(SettleDialog, { result: { minutes, exp: 125, total_exp: 659, game: '方块纪元', new_medals } })
  expect(texts('p')).toEqual(['+2 积分', said, '《方块纪元》累计 10 积分'])
  expect(texts('li')).toEqual(['常客累计 10 积分'])
})

test('a launch prompt closes before its action runs', async () => {
  const happened: string[] = []
  const primary = { label: '选择程序', run: () => happened.push('run') }
  show(GameLaunchDialog, { title: '找不到游戏', message: '', primary, onClose: () => happened.push('close') })
  await press('选择程序')
  expect(happened).toEqual(['close', 'run'])
})

test.each([
  [null, ' --mtu 1200\n', '应用', '--mtu 1200'],
  ['--old', '  ', '应用', null],
  ['--old', '--new', '还原', null],
])('custom arguments %j, edited to %j, then %s', async (before, typed, button, stored) => {
  networkCustomArgs.value = before
  const { onClose } = show(CustomArgsDialog, { roomId: 5, onClose: vi.fn() })
  expect(texts('footer button').includes('还原')).toBe(before !== null)
  const area = find<HTMLTextAreaElement>('textarea')!
  area.value = typed
  area.dispatchEvent(new Event('input'))
  await press(button)
  expect(networkCustomArgs.value).toBe(stored)
  expect(onClose).toHaveBeenCalledOnce()
})

describe('the network test', () => {
  const target = { roomId: '5', peerId: 2, peerIp: '10.0.0.2', peerName: '阿橘' }

  function inRoom() {
    const runs: ReturnType<typeof pending<PeerTestReport>>[] = []
    const testPeer = () => runs[runs.push(pending()) - 1]!.promise
    vi.stubGlobal('vostrala', { overlay: { testPeer }, app: { copyText: async () => {} } })
    setActiveRoom({ id: 5, title: '' })
    return runs
  }

  test('holds its dialog while it runs, and a failed second run keeps the first report', async () => {
    const runs = inRoom()
    show(NettestDialog, { ...target })
    await settle()
    expect(texts('dialog button:not(:disabled)')).toEqual([])
    runs[0]!.resolve({ text: '一切正常', passed: 6 })
    await settle()
    expect(texts('.app-badge')).toEqual(['通过 6', '注意 0', '失败 0'])

    await press('复制报告')
    control('已复制')
    await press('重新测试')
    runs[1]!.reject(new Error('对方尚未连接当前房间网络'))
    await settle()
    expect([texts('pre'), texts('[role=alert]')]).toEqual([['一切正常'], ['对方尚未连接当前房间网络']])
    control('复制报告')
  })

  test('keeps a report for its target until the room changes, and drops one that comes later', async () => {
    const runs = inRoom()
    const { forTarget } = useNettest()
    void forTarget(target).load()
    runs[0]!.resolve({ text: '第一次' })
    await settle()
    await forTarget({ ...target, peerName: '改名了' }).load()
    const moved = forTarget({ ...target, peerIp: '10.0.0.9' })
    void moved.load()
    expect(runs).toHaveLength(2)

    clearActiveRoom()
    setActiveRoom({ id: 5, title: '' })
    runs[1]!.resolve({ text: '来晚了' })
    await settle()
    expect([moved.report.value, forTarget(target).report.value]).toEqual([null, null])
  })
})
