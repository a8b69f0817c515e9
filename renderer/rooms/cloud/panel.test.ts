import type { CloudGameStatus, CloudHost } from '@vostrala/api/records/cloud-hosts'
import type { RoomCloudHostRef } from '@vostrala/api/records/rooms'
import { beforeEach, expect, test, vi } from 'vitest'
import { h, ref, type FunctionalComponent } from 'vue'
import { api } from '../../core/api'
import { roomApi } from '../../core/api/families'
import { NoAnswerError } from '../../core/request'
import { control, press, settle, text } from '../../login/as-user.fixture'
import { frameNotice } from '../../ui'
import { markCreatedCloudRoom } from '../widgets'
import { find, pending, SELF, show, texts, useSignedInPage } from '../widgets/shown.fixture'
import CloudHostPanel from './CloudHostPanel.vue'
import { connectAddress } from './host-texts'
import MCServerStatus from './MCServerStatus.vue'
import { parseMinecraftFormatting } from './minecraft-formatting'

const reference = (part: Partial<RoomCloudHostRef> = {}): RoomCloudHostRef => ({
  id: 31,
  status: 'ready',
  game_title: '生存服',
  game_icon_url: '',
  lan_ip: '10.0.0.9',
  game_port: 25_565,
  owner_user_id: SELF,
  ...part,
})
const host = (part: Partial<CloudHost> = {}) =>
  ({
    id: 32,
    status: 'ready',
    game_title: '创造服',
    compatible: true,
    attached_room: null,
    ...part,
  }) as CloudHost
const online = (part: object = {}): CloudGameStatus => ({
  state: 'online',
  mc: { motd: '老服', edition: 'java', icon: '', delay: 1, version: '1.20', online: 3, max: 20, ...part },
})
const owns = (...items: CloudHost[]) =>
  vi.spyOn(api, 'listCloudHosts').mockResolvedValue({ items, active_count: items.length, limit: 2 })

const onPage = ref(true)
const page: FunctionalComponent = (_props, { attrs }) => onPage.value && h(CloudHostPanel, attrs as never)

async function open(cloud_host: RoomCloudHostRef | null, isHost = true) {
  onPage.value = true
  const props = show(page, {
    room: { id: 5, cloud_host },
    isHost,
    selfId: SELF,
    onChanged: vi.fn(),
  })
  await settle()
  return props
}

useSignedInPage()
beforeEach(() => {
  owns()
  vi.spyOn(api, 'getRoomCloudGameStatus').mockResolvedValue(online())
  vi.spyOn(api, 'setRoomCloudHost').mockResolvedValue(undefined as never)
})

test.each([
  ['§6§lGold', [['Gold', { color: '#ffaa00', fontWeight: 'bold' }]]],
  [
    '&Cred&rplain',
    [
      ['red', { color: '#ff5555' }],
      ['plain', {}],
    ],
  ],
  [
    '§m§n§ka§1b',
    [
      ['a', { textDecoration: 'underline line-through' }],
      ['b', { color: '#0000aa' }],
    ],
  ],
  ['you & §zme§', [['you & §zme§', {}]]],
])('the message %s', (message, segments) => {
  expect(parseMinecraftFormatting(message).map((segment) => [segment.text, segment.style])).toEqual(segments)
})

const png = 'data:image/png;base64,'
test.each([
  [49, 5, `${png}AAAA`, true],
  [50, 4, 'https://tracker.example/icon.png', false],
  [399, 2, png.padEnd(131_073, 'A'), false],
  [400, 1, '', false],
  [-1, 0, '', false],
])('a delay of %i ms lights %i bars; only a small PNG of its own is an icon', (delay, bars, icon, drawn) => {
  show(MCServerStatus, { status: online({ delay, icon }) })
  expect([texts('.lit').length, find('img') !== null]).toEqual([bars, drawn])
})

test('an icon that can’t be drawn gives way to the default one', async () => {
  show(MCServerStatus, { status: online({ icon: `${png}AAAA` }) })
  find('img')!.dispatchEvent(new Event('error'))
  await settle()
  expect(find('.icon')?.getAttribute('aria-label')).toBe('默认服务器图标')
})

test.each([
  [{}, '10.0.0.9:25565'],
  [{ game_port: undefined }, '10.0.0.9'],
  [{ game_title: '饥荒联机版' }, 'c_connect("10.0.0.9", 25565)'],
  [{ game_title: '饥荒联机版', game_port: undefined }, 'c_connect("10.0.0.9")'],
  [{ lan_ip: undefined }, ''],
])('the address of a host with %j', (part, address) => {
  expect(connectAddress(reference(part))).toBe(address)
})

test('a member sees status and address, and manages nothing', async () => {
  await open(reference({ owner_user_id: 2 }), false)
  expect(text()).toContain('老服')
  expect(texts('button')).toEqual(['10.0.0.9:25565'])
  expect(api.listCloudHosts).not.toHaveBeenCalled()
})

test('the status is asked for every 15 s, and only while a ready host is bound', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  const props = await open(reference())
  await vi.advanceTimersByTimeAsync(15_000)
  props.room.cloud_host = reference({ status: 'creating' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(api.getRoomCloudGameStatus).toHaveBeenCalledTimes(2)
})

test('a host that comes back never shows the status from before', async () => {
  const props = await open(reference())
  props.room.cloud_host = null
  await settle()
  const next = pending<CloudGameStatus>()
  vi.mocked(api.getRoomCloudGameStatus).mockReturnValue(next.promise)
  props.room.cloud_host = reference()
  await settle()
  expect(texts('.bound-host small')).toEqual(['可用'])
  next.resolve({ state: 'offline', host_status: 'stopped' })
  await settle()
  expect(texts('.bound-host small')).toEqual(['已停止'])
})

test('the web back end appears when a host that was being created is ready', async () => {
  const openCloudHostWeb = vi.fn(async () => {})
  vi.stubGlobal('vostrala', { app: { openCloudHostWeb } })
  const props = await open(reference({ game_title: '饥荒', status: 'creating' }))
  owns(host({ id: 31, web_url: 'https://games.example/31' }))
  props.room.cloud_host = reference({ game_title: '饥荒' })
  await settle()
  await press('饥荒后台')
  expect(openCloudHostWeb).toHaveBeenCalledWith({
    hostId: 31,
    url: 'https://games.example/31',
    title: '饥荒 · 后台',
  })
})

test('a host is taken from another room only after asking', async () => {
  owns(
    host({ attached_room: { id: 6, title: '隔壁', player_count: 3 } }),
    host({ id: 33, compatible: false }),
  )
  const props = await open(null)
  expect(control('创建云主机').dataset.tip).toBe('每人最多同时拥有 2 台云主机')
  await press('使用')
  expect(text()).toContain('正挂在「隔壁」（房内还有 3 人在线）')
  expect(api.setRoomCloudHost).not.toHaveBeenCalled()
  await press('确认切换')
  expect(api.setRoomCloudHost).toHaveBeenCalledWith(5, 32)
  expect(props.onChanged).toHaveBeenCalledOnce()
})

test('a failed delete stays in its confirmation', async () => {
  owns(host())
  vi.spyOn(roomApi, 'playerRoomDeleteCloudHost')
    .mockRejectedValueOnce(new Error('主机正忙'))
    .mockResolvedValue()
  await open(null)
  await press('删除云主机')
  await press('删除')
  expect([texts('dialog [role=alert]'), texts('li b')]).toEqual([['主机正忙'], ['创造服']])
  owns()
  await press('删除')
  expect([find('dialog'), texts('li b')]).toEqual([null, []])
})

test.each([
  ['deleted', 'playerRoomDeleteCloudHost', ['删除云主机', '删除']],
  ['made', 'playerRoomCreateCloudHost', ['创建云主机', '创建']],
] as const)(
  'who leaves while a host is being %s hears how it ended: in the panel, or wherever they are',
  async (_what, call, presses) => {
    vi.mocked(api.listCloudHosts).mockResolvedValue({ items: [host()], active_count: 1, limit: 2 })
    const servers = [{ name: '原版', versions: [{ id: 6, version: '1.8' }] }]
    const groups = [{ key: 'blocks', title: '方块', types: [{ name: 'plain', servers }] }]
    vi.spyOn(api, 'getCloudHostCatalog').mockResolvedValue({ groups } as never)
    const answer = pending<never>()
    vi.spyOn(roomApi, call).mockReturnValue(answer.promise)
    await open(null)
    for (const name of [...presses, '取消']) await press(name)
    expect([find('dialog'), find('[role=alert]')]).toEqual([null, null])
    answer.reject(new Error('机房正忙'))
    await settle()
    expect([find('dialog'), texts('[role=alert]')]).toEqual([null, ['机房正忙']])

    const late = pending<never>()
    vi.mocked(roomApi[call] as () => Promise<never>).mockReturnValue(late.promise)
    for (const name of presses) await press(name)
    onPage.value = false
    await settle()
    late.reject(new Error('机房着火了'))
    await settle()
    expect(frameNotice.current.value?.text).toBe('云主机：机房着火了')
  },
)

test('the creation opens by itself once in a room that was just created, also after a failed list', async () => {
  vi.spyOn(api, 'getCloudHostCatalog').mockResolvedValue({ groups: [] })
  vi.mocked(api.listCloudHosts).mockRejectedValueOnce(new NoAnswerError())
  markCreatedCloudRoom(5)
  const props = await open(null)
  expect(text()).toContain('服务端没有及时响应，请重试')
  await press('重试')
  expect(text()).toContain('该游戏暂不支持云主机模式')
  await press('取消')
  for (const isHost of [false, true]) {
    props.isHost = isHost
    await settle()
  }
  expect(find('dialog')).toBeNull()
})
