import type {
  CloudHost,
  CloudHostGroup,
  ModpackDetail,
  ModpackPage,
  ModpackSummary,
} from '@vostrala/api/records/cloud-hosts'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { api } from '../../core/api'
import { roomApi } from '../../core/api/families'
import { ConnectionError } from '../../core/request'
import { settle } from '../../login/as-user.fixture'
import { pending, useSignedInPage } from '../widgets/shown.fixture'
import { useCreateModel } from './create-model'
import { gameVersionGroups, sameGameVersion } from './game-versions'

const server = (name: string, versions: Record<number, string>) => ({
  name,
  versions: Object.entries(versions).map(([id, version]) => ({ id: Number(id), version })),
})
const groups = [
  {
    key: 'blocks',
    types: [
      { name: 'mc_mod', servers: [server('Forge', { 1: '1.20.9', 2: '1.20.10' })] },
      {
        name: 'mc_fabric',
        servers: [server('Quilt', { 3: '26.1' }), server('Fabric', { 4: '1.20.9', 5: ' 1.19.2' })],
      },
      { name: 'mc_vanilla', servers: [server('原版', { 6: '1.8' })] },
    ],
  },
  { key: 'empty', types: [{ name: 'plain', servers: [] }] },
] as CloudHostGroup[]

const pack = (pack_id: string) => ({ source: 'bbsmc', pack_id, chinese_name: '空岛' }) as ModpackSummary
const page = (...ids: string[]): ModpackPage => ({ total_records: 3, records: ids.map(pack) })
const detail = (...versions: [loader: string, game_version: string][]) =>
  ({
    versions: versions.map(([loader, game_version], version_id) => ({
      version_id,
      version: '1',
      loader,
      game_version,
    })),
  }) as ModpackDetail

useSignedInPage()

const owns = (...ids: number[]) => ({
  items: ids.map((id) => ({ id }) as CloudHost),
  active_count: 1,
  limit: 2,
})

async function withPacks() {
  vi.spyOn(roomApi, 'playerRoomListCloudHosts').mockResolvedValue(owns(8))
  vi.spyOn(api, 'getCloudHostCatalog').mockResolvedValue({ groups })
  const list = vi.spyOn(api, 'listCloudHostModpacks').mockResolvedValue(page('a', 'b'))
  const details = vi.spyOn(api, 'getCloudHostModpack')
  const created = vi.fn()
  const model = effectScope().run(() => useCreateModel(() => 5, created))!
  await settle()
  model.modpack.wanted = true
  await settle()
  return { ...model, list, details, created, shown: () => model.modpack.packs.map(({ pack_id }) => pack_id) }
}

test.each([
  ['1.21', ' 1.21', true],
  ['1.20', '1.20.1', false],
  ['26.1', '1.26.1', true],
  ['20.1', '1.20.1', false],
  ['1.20.1', '1.20.1_01', true],
  ['1.20.1-forge', '1.20.1', true],
  ['', '', false],
])('game versions %j and %j are the same: %s', (a, b, same) => {
  expect([sameGameVersion(a, b), sameGameVersion(b, a)]).toEqual([same, same])
})

test('packs are filtered by the versions of the modded servers, newest first', () => {
  expect(gameVersionGroups(groups[0])).toEqual([
    { key: '26', versions: ['26.1'] },
    { key: '1.20', versions: ['1.20.10', '1.20.9'] },
    { key: '1.19', versions: ['1.19.2'] },
    { key: '1.7', versions: ['1.7.10'] },
  ])
})

test.each<[string, [string, string][], string, number]>([
  [
    'prefers a version for the selected kind',
    [
      ['fabric', '1.19.2'],
      ['Forge', '1.20.10'],
    ],
    'Forge',
    2,
  ],
  ['moves to the first server that has its game version', [['fabric', '1.19.2']], 'Fabric', 5],
  ['stays on the kind’s first server without a match', [['quilt', '1.16.5']], 'Quilt', 3],
  ['leaves the server alone for an unknown loader', [['rift', '1.20.10']], 'Forge', 1],
])('a chosen pack %s', async (_case, versions, serverName, versionId) => {
  const { servers, modpack, details } = await withPacks()
  details.mockResolvedValue(detail(...versions))
  await modpack.choose(pack('a'))
  expect([servers.serverName, servers.versionId]).toEqual([serverName, versionId])
})

test('with packs wanted, creation waits for one and sends it', async () => {
  const { modpack, details, canCreate, create, created } = await withPacks()
  const send = vi.spyOn(roomApi, 'playerRoomCreateCloudHost').mockResolvedValue({ id: 9 } as CloudHost)
  expect(canCreate.value).toBe(false)
  details.mockRejectedValueOnce(new Error('稍后再试')).mockResolvedValue(detail(['fabric', '1.19.2']))
  await modpack.choose(pack('a'))
  expect([modpack.error, canCreate.value]).toEqual(['稍后再试', false])
  await modpack.choose(pack('a'))
  expect(modpack.error).toBe('')

  await Promise.all([create(), create()])
  const sentPack = { pack_source: 'bbsmc', pack_id: 'a', pack_version_id: 0, pack_name: '空岛' }
  expect(send.mock.calls.flat()).toEqual([
    { egg_type_id: 5, room_id: 5, modpack: { ...sentPack, loader: 'fabric', game_version: '1.19.2' } },
  ])
  expect(created).toHaveBeenCalledWith({ id: 9 })
})

test('a host is not rented again because the answer got lost', async () => {
  const { modpack, create, created, error } = await withPacks()
  modpack.wanted = false
  vi.spyOn(roomApi, 'playerRoomCreateCloudHost').mockImplementation(async () => {
    vi.mocked(roomApi.playerRoomListCloudHosts).mockResolvedValue(owns(9, 8))
    throw new ConnectionError('cut')
  })
  await create()
  expect([created.mock.calls, error.value]).toEqual([[[{ id: 9 }]], ''])
})

test('nor because a slow server made it after the user had been told of a failure', async () => {
  const { modpack, create, created } = await withPacks()
  modpack.wanted = false
  const send = vi.spyOn(roomApi, 'playerRoomCreateCloudHost').mockRejectedValue(new ConnectionError('cut'))
  vi.useFakeTimers()
  const first = create()
  await vi.advanceTimersByTimeAsync(10_000)
  await first
  vi.mocked(roomApi.playerRoomListCloudHosts).mockResolvedValue(owns(9, 8))
  await create()
  vi.useRealTimers()
  expect([send.mock.calls.length, created.mock.calls]).toEqual([1, [[{ id: 9 }]]])
})

test('a game without servers keeps neither packs nor the other game’s version', async () => {
  const { servers, modpack, canCreate, shown } = await withPacks()
  servers.selectGroup('empty')
  await settle()
  expect([modpack.wanted, shown(), canCreate.value]).toEqual([false, [], false])
})

test('a page that failed is asked for again', async () => {
  const { modpack, list, shown } = await withPacks()
  list.mockRejectedValueOnce(new Error('稍后再试')).mockResolvedValue(page('c'))
  await modpack.loadMore()
  await modpack.loadMore()
  expect(list.mock.calls.map(([filters]) => filters.page)).toEqual([1, 2, 2])
  expect([shown(), modpack.error]).toEqual([['a', 'b', 'c'], ''])
})

test('what belongs to older filters is never shown under newer ones', async () => {
  const { modpack, list, details, shown } = await withPacks()
  const [lateList, lateDetail] = [pending<ModpackPage>(), pending<ModpackDetail>()]
  details.mockReturnValue(lateDetail.promise)
  list.mockReturnValueOnce(lateList.promise).mockRejectedValueOnce(new Error('稍后再试'))
  void modpack.choose(pack('a'))
  modpack.filters.category = '魔法'
  await settle()
  modpack.filters.source = 'modrinth'
  await settle()
  lateList.resolve(page('old'))
  lateDetail.resolve(detail(['forge', '1.20.9']))
  await settle()
  expect(list.mock.calls.slice(2)).toEqual([[{ source: 'modrinth', page: 1 }]])
  expect([shown(), modpack.version, modpack.error]).toEqual([[], null, '稍后再试'])
})

test('the search asks once typing pauses', async () => {
  const { modpack, list } = await withPacks()
  vi.useFakeTimers()
  for (const typed of ['空', ' 空岛 ']) {
    modpack.filters.search = typed
    await vi.advanceTimersByTimeAsync(349)
  }
  await vi.advanceTimersByTimeAsync(1)
  expect(list.mock.calls.map(([filters]) => filters.name)).toEqual([undefined, '空岛'])
})
