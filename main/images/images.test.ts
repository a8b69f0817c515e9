import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { clipboard, ClipboardItem, nativeImage } from 'electron'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { registryWithPages } from '../ipc/pages.fixture'
import { createImageOperations, registerImageIpc } from './index'

const MIB = 1024 * 1024
const png = nativeImage.createFromBitmap(Buffer.alloc(16, 0x7f), { width: 2, height: 2 }).toPNG()
const dataUrl = `data:image/png;base64,${png.toString('base64')}`

const disconnected = vi.fn()
const picture = (response: ServerResponse, type = 'image/png') =>
  response.writeHead(200, { 'Content-Type': type })
const answers: Record<string, (response: ServerResponse) => unknown> = {
  '/plain': (response) => picture(response).end(png),
  '/shouting': (response) => picture(response, 'IMAGE/PNG ; charset=binary').end(png),
  '/gone': (response) => response.writeHead(404, { 'Content-Type': 'image/png' }).end(png),
  '/page': (response) => picture(response, 'text/html').end('<p>'),
  '/empty': (response) => picture(response).end(),
  '/announced': (response) =>
    response.writeHead(200, { 'Content-Type': 'image/png', 'Content-Length': 21 * MIB }).write(png),
  '/endless': (response) => {
    const go = () => response.write(Buffer.alloc(MIB), (error) => error ?? go())
    picture(response)
    go()
  },
  '/broken': (response) => {
    picture(response).write(png)
    setTimeout(() => response.destroy(), 20)
  },
  '/silent': () => {},
}
const server = createServer((request, response) => {
  request.socket.once('close', () => disconnected(request.url))
  answers[request.url!]!(response)
})
let origin: string

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

const showSaveDialog = vi.fn()
let folder: string
let surroundings: ReturnType<typeof registryWithPages>
let call: (typeof surroundings)['ask']

beforeEach(() => {
  vi.clearAllMocks()
  folder = mkdtempSync(path.join(os.tmpdir(), 'vostrala-images-'))
  surroundings = registryWithPages()
  const { registry, pages } = surroundings
  Object.assign(pages.main.contents, { session: { fetch } })
  const app = { getPath: () => folder }
  const electron = { app, clipboard, ClipboardItem, nativeImage, dialog: { showSaveDialog } }
  registerImageIpc(registry, createImageOperations({ electron: electron as never }))
  call = surroundings.ask
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true })
})

test.each(['/plain', '/shouting'])('reads the picture at %s', async (address) => {
  expect(await call('app:read-image', origin + address)).toBe(dataUrl)
})

test.each([
  ['/gone', '读取图片失败（HTTP 404）'],
  ['/page', '图片地址未返回图片'],
  ['/empty', '图片内容为空'],
  ['/broken', '读取图片失败，请检查网络后重试'],
])('what lies at %s is no picture', async (address, sentence) => {
  await expect(call('app:read-image', origin + address)).rejects.toThrow(new Error(sentence))
})

test.each(['/announced', '/endless'])(
  'the picture at %s is too large, and its connection ends',
  async (address) => {
    await expect(call('app:read-image', origin + address)).rejects.toThrow(new Error('图片不能超过 20 MB'))
    await vi.waitFor(() => expect(disconnected).toHaveBeenCalledWith(address), 4000)
  },
)

test('a server that keeps silent is given up', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const reading = expect(call('app:read-image', `${origin}/silent`)).rejects.toThrow('读取图片超时，请重试')
  await vi.advanceTimersByTimeAsync(20_000)
  await reading
})

test.each(['data:image/png;base64,AAAA', 'file:///etc/passwd', 'picture.png', 5])('%s is no address', (url) =>
  expect(call('app:read-image', url)).rejects.toThrow(new Error('图片地址无效')),
)

test('copies a picture', async () => {
  await call('app:copy-image', { dataUrl })
  const blob = await (await clipboard.read())[0]!.getType('image/png')
  expect(Buffer.from(await (blob as Blob).arrayBuffer())).toEqual(png)
})

test.each([
  ['战绩/7:3', '战绩_7_3.png'],
  ['', '截图.png'],
  ['榜'.repeat(70), `${'榜'.repeat(60)}.png`],
])('proposes a name for %j and saves where the user wants', async (suggestedName, name) => {
  const filePath = path.join(folder, 'chosen.png')
  showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath })
  expect(await call('app:save-image', { dataUrl, suggestedName })).toBe(filePath)
  expect(readFileSync(filePath)).toEqual(png)
  expect(showSaveDialog).toHaveBeenCalledWith(
    surroundings.pages.main.window,
    expect.objectContaining({ title: '保存图片', defaultPath: path.join(folder, name) }),
  )
})

test('a cancelled dialog saves nothing', async () => {
  showSaveDialog.mockResolvedValueOnce({ canceled: true, filePath: '' })
  expect(await call('app:save-image', { dataUrl })).toBeNull()
  expect(readdirSync(folder)).toEqual([])
})

test.each([
  ['a JPEG', { dataUrl: 'data:image/jpeg;base64,AAAA' }, '只支持 PNG 图片数据'],
  ['nothing', null, '只支持 PNG 图片数据'],
  ['too much', { dataUrl: dataUrl.padEnd(28 * MIB, 'A') }, '图片不能超过 20 MB'],
  ['noise', { dataUrl: 'data:image/png;base64,AAAA' }, '无法读取这张图片'],
])('%s is neither copied nor saved', async (_case, image, sentence) => {
  await expect(call('app:copy-image', image)).rejects.toThrow(new Error(sentence))
  await expect(call('app:save-image', image)).rejects.toThrow(new Error(sentence))
  expect(showSaveDialog).not.toHaveBeenCalled()
})

test.each([
  ['a frame inside a page', 'frame in main'],
  ['a page without a window', 'windowless'],
] as const)('%s gets nothing', async (_case, sender) => {
  for (const channel of ['app:read-image', 'app:copy-image', 'app:save-image'] as const)
    await expect(surroundings.askAs(sender, channel, { dataUrl })).rejects.toThrow(new Error('无效窗口'))
})
