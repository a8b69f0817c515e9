import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, reactive, type EffectScope } from 'vue'
import { useCoverActions } from './cover-actions'

const coverToPng = vi.hoisted(() => vi.fn())
vi.mock('./cover-png', () => ({ coverToPng }))

const cover = reactive({ coverUrl: 'https://img.test/a.webp', title: '冬季杯' })
const app = { copyImage: vi.fn(), saveImage: vi.fn() }
let scope: EffectScope
let actions: ReturnType<typeof useCoverActions>

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('vostrala', { app })
  coverToPng.mockReset().mockImplementation(async (url: string) => `png of ${url}`)
  app.copyImage.mockReset().mockResolvedValue(undefined)
  app.saveImage.mockReset().mockResolvedValue('/home/a.png')
  Object.assign(cover, { coverUrl: 'https://img.test/a.webp', title: '冬季杯' })
  scope?.stop()
  scope = effectScope()
  actions = scope.run(() => useCoverActions(cover))!
})

test('copying and then saving a poster converts it once, and each says so for a while', async () => {
  await actions.run('copy')
  expect(actions.message.value).toEqual({ text: '海报已复制，可直接粘贴', failed: false })
  await actions.run('export')
  expect(actions.message.value?.text).toBe('海报已导出')
  expect(coverToPng).toHaveBeenCalledTimes(1)
  expect(app.saveImage).toHaveBeenCalledWith({
    dataUrl: 'png of https://img.test/a.webp',
    suggestedName: '冬季杯-头图',
  })
  vi.advanceTimersByTime(4000)
  expect(actions.message.value).toBe(null)
})

test('a cancelled save says nothing, and an event without a title still has a file name', async () => {
  cover.title = ''
  app.saveImage.mockResolvedValue(null)
  await actions.run('export')
  expect(app.saveImage.mock.lastCall?.[0].suggestedName).toBe('活动-头图')
  expect(actions.message.value).toBe(null)
})

test.each([
  [new Error('图片超过 20 MB'), '复制海报失败：图片超过 20 MB'],
  ['nothing', '复制海报失败，请重试'],
])('after the failure %s the next press fetches the poster again', async (failure, text) => {
  coverToPng.mockRejectedValueOnce(failure)
  await actions.run('copy')
  expect(actions.message.value).toEqual({ text, failed: true })
  await actions.run('copy')
  expect(actions.message.value?.failed).toBe(false)
  expect(coverToPng).toHaveBeenCalledTimes(2)
})

test('what was said of a poster goes with it, also when it comes late', async () => {
  const copying = actions.run('copy')
  cover.coverUrl = 'https://img.test/b.webp'
  await copying
  expect(actions.message.value).toBe(null)
  await actions.run('copy')
  expect(app.copyImage).toHaveBeenLastCalledWith({ dataUrl: 'png of https://img.test/b.webp' })
  cover.coverUrl = 'https://img.test/c.webp'
  await nextTick()
  expect(actions.message.value).toBe(null)
})
