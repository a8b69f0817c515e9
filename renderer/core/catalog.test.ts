import { expect, onTestFinished, test, vi } from 'vitest'
import type { CatalogCache } from '../../bridge'
import { gameCover, gameName, loadCatalog, stickerUrl } from './catalog'

const catalog = (name: string, stickers: object[]) =>
  ({
    games: [{ code: 'farm', name, cover_url: 'cover.png' }],
    stickerPacks: [{ code: 'cats', stickers }],
  }) as CatalogCache
const older = catalog('旧名', [{ id: 1, url: 'cat.png' }])
const newer = catalog('新名', [])
const shown = () => [gameName('farm'), gameCover('farm'), stickerUrl('cats', 1)]

function start(first: Promise<CatalogCache>) {
  const onChanged = vi.fn((_listener: (next: CatalogCache) => void) => () => {})
  vi.stubGlobal('window', { vostrala: { catalog: { get: () => first, onChanged } } })
  loadCatalog()
  const announce = onChanged.mock.calls[0]![0]
  onTestFinished(() => announce({ ...newer, games: [], stickerPacks: [] }))
  return { announce, answered: first.catch(() => {}) }
}

test('the first answer fills the lookups and an announcement replaces both lists', async () => {
  const { announce, answered } = start(Promise.resolve(older))
  await answered
  expect(shown()).toEqual(['旧名', 'cover.png', 'cat.png'])
  announce(newer)
  expect(shown()).toEqual(['新名', 'cover.png', ''])
})

test('a late first answer leaves an announced catalog in place', async () => {
  const { announce, answered } = start(Promise.resolve(older))
  announce(newer)
  await answered
  expect(gameName('farm')).toBe('新名')
})

test('a failed first answer leaves the fallbacks', async () => {
  await start(Promise.reject(new Error('gone'))).answered
  expect(shown()).toEqual(['farm', '', ''])
})
