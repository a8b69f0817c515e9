/*
 * Tests the catalog against a local platform server, with the lists and pictures in a temporary
 * folder. `refresh` fetches the lists, `pushed` collects what the pages are sent, and `show` loads
 * a picture by the address that a page would use. Downloads and some writes go on after a refresh
 * has ended, so tests wait with `soon` or `everythingArrives` before they look at the disk.
 * Calling `start` again gives a client that knows only what is in the files.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CatalogCache } from '../../bridge'
import { startPlatform, type Platform } from '../../dev/platform'
import { registryWithPages } from '../ipc/pages.fixture'
import { holdFile } from '../system/locks.fixture'
import { abandonWrites } from '../system/write-json'
import { createCatalog, serveCatalog } from './index'
import { catalogImageUrls, mediaHash } from './pictures'

/**
 * The cover is a real address on the test platform, so it gets downloaded. The logo holds its data
 * itself and reaches the pages unchanged.
 */
const games = (...names: string[]) =>
  names.map((name) => ({
    code: name,
    name,
    summary: '',
    cover_url: `http://127.0.0.1:${platform.port}/media/pictures/cover/${name}.svg`,
    logo_url: 'data:image/png;base64,AAAA',
    launch_win: true,
    launch_mac: false,
    steam_app_id: null,
  }))

let platform: Platform
let home: string
let pushed: CatalogCache[]
/** Replies that are given instead of the platform's. Each key is a part of the requested address. */
const answers = new Map<string, () => Response>()
let catalog: ReturnType<typeof createCatalog>
let call: (channel: 'catalog:get' | 'catalog:refresh') => Promise<any>

/** Starts a new client on the files that the previous one has left. */
function start() {
  catalog = createCatalog({
    directory: () => home,
    // The first entry of `answers` whose key occurs in the address replies. Without a match the
    // request goes to the test platform.
    fetch: async (url, init) => [...answers].find(([part]) => url.includes(part))?.[1]() ?? fetch(url, init),
  })
  pushed = []
  const { registry, pages, ask } = registryWithPages()
  pages.main.contents.send.mockImplementation((_channel, payload) => pushed.push(payload))
  serveCatalog(registry, catalog)
  call = ask
}

/** Starts the catalog and waits for its first refresh. */
async function refresh() {
  catalog.startCatalogRefresh(`http://127.0.0.1:${platform.port}/api/v1`)
  // The start only sets a timer. This request cancels it and refreshes at once, so tests don't
  // have to wait for the delay.
  await call('catalog:refresh')
}

const show = (url: string, method = 'GET') => catalog.media.serveMediaRequest(new Request(url, { method }))
const media = (...names: string[]) => path.join(home, 'media', ...names)
/**
 * Temporary files of downloads are included, which the tests of the cleanup rely on.
 */
const pictures = () => readdirSync(media()).filter((name) => name !== 'index.json')
const soon = (check: () => void) => vi.waitFor(check, 10_000)
/** Waits until the lists and all their pictures are on the disk. */
const everythingArrives = () =>
  soon(() => {
    expect(readdirSync(home)).toContain('catalog.json')
    expect(pictures().toSorted()).toEqual(catalogImageUrls(catalog.getCatalog()).map(mediaHash).toSorted())
  })
const requests = (start: string) => platform.controls.requests.filter(({ path }) => path.startsWith(start))
/**
 * The version is made from the names, so `listGames('old')` gives version "old", and other names
 * count as a new list.
 */
const listGames = (...names: string[]) =>
  answers.set('/games?', () =>
    Response.json({ changed: true, version: names.join(), items: games(...names) }),
  )

beforeEach(async () => {
  answers.clear()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  platform = await startPlatform()
  home = mkdtempSync(path.join(os.tmpdir(), 'vostrala-catalog-'))
  start()
})
afterEach(async () => {
  // Real timers have to be back first, as the steps below wait for real network and disk work.
  vi.useRealTimers()
  await platform.stop()
  // Waits for the pictures that are still being downloaded.
  await catalog.media.prefetchMedia(catalog.getCatalog())
  // Writes that are still waiting are given up before the folder is removed.
  await abandonWrites(() => true)
  rmSync(home, { recursive: true })
})

test('pages get the lists with pictures from the cache, also without the internet', async () => {
  expect(await call('catalog:get')).toMatchObject({ gamesVersion: null, games: [], stickerPacks: [] })
  await refresh()
  const [changed] = pushed
  expect(changed!.games.map(({ name }) => name)).toContain('群岛争霸')
  // Pages get the same catalog whether they ask for it or have it pushed, with picture addresses
  // that lead to the cache.
  expect(await call('catalog:get')).toEqual(changed)
  await everythingArrives()

  platform.controls.down()
  start()
  const { games } = await call('catalog:get')
  const picture = await show(games[0].cover_url)
  expect(picture.headers.get('content-type')).toBe('image/svg+xml')
  expect(picture.headers.get('cache-control')).toBe('public, max-age=31536000, immutable')
  expect(await picture.text()).toContain('<svg')
  // Both requests fail now. This counts like a refresh without changes, so nothing is pushed and
  // the lists stay.
  await refresh()
  expect(pushed).toEqual([])
  expect(catalog.getCatalog().games).toHaveLength(games.length)
})

test('a refresh without changes only fetches pictures that are missing', async () => {
  await refresh()
  await everythingArrives()
  // The file is removed to show at the end that a refresh without changes doesn't save the catalog
  // again.
  rmSync(path.join(home, 'catalog.json'))
  const [lost, empty] = pictures()
  rmSync(media(lost!))
  // An empty file counts as a missing picture and is fetched again.
  writeFileSync(media(empty!), '')
  for (const name of ['stray', `${lost}.1.tmp`]) writeFileSync(media(name), '')
  await refresh()
  // For a picture that is still missing `statSync` throws, so the wait goes on until both files
  // have content.
  await soon(() => expect([lost, empty].map((name) => statSync(media(name!)).size)).not.toContain(0))
  expect(pushed).toHaveLength(1)
  // Only a changed list removes pictures that aren't shown. The temporary file goes even without a
  // change, as it belongs to another process id.
  expect([existsSync(media('stray')), existsSync(media(`${lost}.1.tmp`))]).toEqual([true, false])
  expect(existsSync(path.join(home, 'catalog.json'))).toBe(false)
})

test('when the request for games fails the stickers still arrive', async () => {
  await refresh()
  const { games, gamesVersion } = catalog.getCatalog()
  platform.controls.catalog.addOddPictures()
  // Only the games request fails. The sticker change is saved by itself, and the games keep both
  // their list and their version.
  platform.controls.next.fail('GET /public/games', { status: 503 })
  await refresh()
  expect(pushed.at(-1)!.stickerPacks.map(({ code }) => code)).toContain('odd')
  expect(catalog.getCatalog()).toMatchObject({ games, gamesVersion })
})

test('files that were cut off count as empty, and everything is fetched anew', async () => {
  await refresh()
  const [first] = pushed
  await catalog.media.prefetchMedia(catalog.getCatalog())
  // A write that is still waiting could otherwise replace the damaged files below.
  await abandonWrites(() => true)
  for (const file of [path.join(home, 'catalog.json'), media('index.json')]) writeFileSync(file, '{"ga')
  start()
  expect(await call('catalog:get')).toMatchObject({ gamesVersion: null, games: [] })
  await refresh()
  // An empty list drops its version, so the platform sends everything again. The picture addresses
  // come out the same as before.
  expect(pushed).toEqual([first])
  expect((await show(first!.games[0]!.cover_url)).headers.get('content-type')).toBe('image/svg+xml')
})

test('a catalog whose file another program holds is written later', async () => {
  listGames('old')
  await refresh()
  await everythingArrives()
  const stored = () => JSON.parse(readFileSync(path.join(home, 'catalog.json'), 'utf8')).gamesVersion
  const lock = holdFile(path.join(home, 'catalog.json'))
  // Only these timers are fake, so network and disk work as usual. The wait at the end moves the
  // fake clock until the save is tried again.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  listGames('new')
  answers.set('/stickers?', () => Response.json({ changed: false }))
  // The refresh ends although the file can't be written, and the new list is only in memory until
  // then.
  await catalog.refreshCatalog()
  expect(stored()).toBe('old')
  lock.release()
  await soon(() => expect(stored()).toBe('new'))
})

test('what is no picture, or too large, is not there', async () => {
  platform.controls.catalog.addOddPictures()
  await refresh()
  const { stickers } = pushed[0]!.stickerPacks.at(-1)!
  for (const name of ['text', 'empty', 'oversized']) {
    const reply = await show(stickers.find(({ keyword }) => keyword === name)!.url)
    // The failure must not be stored by the page, or a picture that becomes available later would
    // stay hidden.
    expect([reply.status, reply.headers.get('cache-control')]).toEqual([404, 'no-store'])
  }
})

test('a picture that several ask for is fetched once', async () => {
  await refresh()
  const { cover_url: url } = pushed[0]!.games[0]!
  // This waits until the picture is there. A download still running from the refresh would
  // otherwise disturb the count below.
  await show(url)
  // The host part of a picture's page address is also its file name.
  rmSync(media(new URL(url).hostname))
  const address = new URL(catalog.getCatalog().games[0]!.cover_url).pathname
  const before = requests(address).length
  const replies = await Promise.all([show(url), show(url)])
  expect(replies.map(({ status }) => status)).toEqual([200, 200])
  expect(requests(address)).toHaveLength(before + 1)
})

test.each([
  ['vsl-media://0123456789abcdef0123456789abcdef', 'GET', 404],
  ['vsl-media://index.json', 'GET', 404],
  ['vsl-media://0123456789abcdef0123456789abcdef', 'POST', 405],
])('%s by %s', async (url, method, status) => {
  await refresh()
  expect((await show(url, method)).status).toBe(status)
})

test('pictures that the catalog no longer shows go; downloads under way stay', async () => {
  listGames('old')
  await refresh()
  const [old] = pushed[0]!.games
  expect(old!.logo_url).toBe(games('old')[0]!.logo_url)
  expect((await show(old!.cover_url)).status).toBe(200)

  listGames('new')
  platform.controls.next.hang('GET /media/pictures/cover/new.svg')
  const hash = mediaHash(games('new')[0]!.cover_url)
  // The refresh below removes the temporary files of ended downloads. The file of this running download must stay.
  void catalog.media.prefetchMedia({ ...catalog.getCatalog(), games: games('new') as never })
  // Both files look like half a download of the same picture. They differ only in the process id,
  // and only the one with this process's id may stay.
  for (const processId of [process.pid, 1]) writeFileSync(media(`${hash}.${processId}.tmp`), 'half')
  await refresh()
  expect(pictures()).toContain(`${hash}.${process.pid}.tmp`)
  expect(pictures()).not.toContain(`${hash}.1.tmp`)
  expect(pictures()).not.toContain(new URL(old!.cover_url).hostname)
  // The index is written some time after the picture is gone, so this has to wait.
  await soon(() => expect(readFileSync(media('index.json'), 'utf8')).not.toContain('old.svg'))
})

test.each([
  ['by itself', async () => catalog.startCatalogRefresh(`http://127.0.0.1:${platform.port}/api/v1`)],
  ['for a page that asks sooner', refresh],
])('the first refresh comes once: %s', async (_case, begin) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const asked = vi.fn(() => Response.json({ changed: false }))
  answers.set('/games?', asked).set('/stickers?', () => Response.json({ changed: false }))
  await begin()
  // The delay of the first refresh passes. In the first case this starts the refresh, in the
  // second the timer must be gone already.
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toHaveBeenCalledOnce()
})

test('the lists are asked for every six hours, with the version that is held', async () => {
  // Only the interval is fake, so the first refresh runs as usual and the six hours pass at once.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  await refresh()
  vi.advanceTimersByTime(6 * 60 * 60 * 1000)
  await soon(() => expect(requests('/public/games')).toHaveLength(2))
  const versions = requests('/public/games').map(({ query }) => query.version)
  // The first request has no version yet. The second sends the one that came with the first reply.
  expect(versions).toEqual(['', catalog.getCatalog().gamesVersion])
})
