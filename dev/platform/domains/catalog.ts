import { createHash } from 'node:crypto'
import { Reply, type Call } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import { drawPicture } from '../pictures/draw'
import type { World } from '../world'

const OVERSIZED = 8 * 1024 * 1024 + 1
const SLOW = 15_000

/** Image stores send the name of the uploaded file in this header, as UTF-8 bytes without any escaping. */
const FILE_NAME = Buffer.from('inline; filename="海报.svg"').toString('latin1')

/** The public lists of games and stickers with their pictures. */
export function createCatalog(world: World, api: Routes, site: Routes) {
  /** Leaves out the items if the caller already has the current version. */
  function versioned(call: Call, items: unknown[]) {
    const version = createHash('sha256').update(JSON.stringify(items)).digest('hex').slice(0, 16)
    return call.query.get('version') === version
      ? { changed: false, version }
      : { changed: true, version, items }
  }

  api.open('GET /public/games', (call) => versioned(call, world.games))
  api.open('GET /public/stickers', (call) => versioned(call, world.stickers))
  api.open('GET /public/features', () => world.settings.features)

  site.open('GET /media/pictures/{kind}/{name}.svg', (call) => {
    const picture = drawPicture(call.param('kind'), call.param('name'))
    if (!picture) refuse(404, 'not_found', '图片不存在')
    return new Reply(200, { 'Content-Type': 'image/svg+xml', 'Content-Disposition': FILE_NAME }, picture)
  })

  site.open('GET /media/odd/text', () => new Reply(200, { 'Content-Type': 'text/html' }, '<p>不是图片</p>'))
  site.open('GET /media/odd/empty', () => new Reply(200, { 'Content-Type': 'image/png' }))
  site.open(
    'GET /media/odd/oversized',
    () => new Reply(200, { 'Content-Type': 'image/png' }, Buffer.alloc(OVERSIZED)),
  )
  site.open('GET /media/odd/slow', async () => {
    await new Promise((resolve) => void setTimeout(resolve, SLOW).unref())
    return new Reply(200, { 'Content-Type': 'image/svg+xml' }, drawPicture('sticker', 'slow') ?? '')
  })

  return {
    /** Adds a sticker pack whose pictures are no pictures, too large or slow. */
    addOddPictures() {
      const names = ['text', 'empty', 'oversized', 'slow']
      world.stickers.push({
        code: 'odd',
        name: '怪图',
        cover_url: '/media/odd/text',
        stickers: names.map((name, index) => ({ id: index + 1, url: `/media/odd/${name}`, keyword: name })),
      })
      world.hub.broadcast({ type: 'push.catalog' })
    },
  }
}

export type Catalog = ReturnType<typeof createCatalog>
