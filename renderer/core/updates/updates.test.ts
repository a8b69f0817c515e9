import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import type * as Updates from '.'

const apiRequest = vi.hoisted(() => vi.fn())
vi.mock('../request', () => ({ apiRequest }))

const artifact = (platform: string, arch: string, more: object = {}) => ({
  platform,
  arch,
  kind: 'installer',
  auto_update: true,
  download_url: `https://dl/${platform}-${arch}`,
  size_bytes: 1,
  ...more,
})
const newer = {
  update_available: true,
  latest: { version: '2.0.0', title: '', notes: '', artifacts: [artifact('windows', 'x64')] },
}
const MINUTE = 60_000

let updates: typeof Updates
let answer: unknown
let machine: {
  info: object
  prefs: object
  download: ReturnType<typeof vi.fn>
  downloadInternal: ReturnType<typeof vi.fn>
  openExternal: ReturnType<typeof vi.fn>
}
/** The listeners for pushes of the main process, by the name of their subscription. */
let pushes: Record<string, (value?: unknown) => void>

beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  answer = newer
  apiRequest.mockReset().mockImplementation(async () => answer)
  pushes = {}
  const subscribe = (name: string) => (listener: () => void) => {
    pushes[name] = listener
    return () => delete pushes[name]
  }
  machine = {
    info: {
      version: '1.0.0',
      platform: 'win32',
      arch: 'x64',
      updateChannel: 'public',
      variant: 'offline',
      deviceId: 'd',
    },
    prefs: { skippedVersion: null, updateChannel: 'public' },
    download: vi.fn(async () => ({ status: 'downloaded' })),
    downloadInternal: vi.fn(async () => ({ status: 'downloaded' })),
    openExternal: vi.fn(async () => {}),
  }
  vi.stubGlobal('vostrala', {
    app: {
      info: async () => machine.info,
      onSystemResume: subscribe('resume'),
      openExternal: machine.openExternal,
    },
    prefs: { get: async () => machine.prefs },
    update: {
      state: async () => ({ status: 'idle' }),
      onStateChange: subscribe('state'),
      download: machine.download,
      downloadInternal: machine.downloadInternal,
    },
    window: { onVisibilityChange: subscribe('visibility') },
  })
  updates = await import('.')
})
afterEach(() => {
  updates.stopUpdateChecks()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const settle = () => vi.advanceTimersByTimeAsync(0)

test.each([
  ['a list of downloads', { items: [] }, '更新接口返回了下载目录'],
  [
    'a release of another edition',
    { ...newer, variant: 'other' },
    '更新接口客户端变体不匹配，请先更新服务端',
  ],
])('%s is refused, and what was known stays', async (_case, reply, message) => {
  await updates.checkForUpdate()
  answer = reply
  expect(await updates.checkForUpdate()).toBeNull()
  expect(updates.updateCheckError.value).toBe(message)
  expect(updates.updateRelease.value?.latest?.version).toBe('2.0.0')
})

test.each([
  ['startup', {}, {}, true],
  ['startup', {}, { skippedVersion: '2.0.0' }, false],
  ['manual', {}, { skippedVersion: '2.0.0' }, true],
  ['silent', {}, {}, false],
  ['startup', { update_available: false, mandatory: true, latest: null }, { skippedVersion: '2.0.0' }, true],
  ['manual', { latest: null }, {}, false],
] as const)('a %s check that finds %j with %j opens the notice: %s', async (source, reply, prefs, opens) => {
  answer = { ...newer, ...reply }
  Object.assign(machine.prefs, prefs)
  await updates.checkForUpdate(source)
  expect(updates.updateDialogOpen.value).toBe(opens)
})

test('a manual check joins the silent one that runs, and gets its answer shown', async () => {
  const silent = updates.checkForUpdate('silent')
  expect(await updates.checkForUpdate('manual')).toEqual(await silent)
  expect(apiRequest).toHaveBeenCalledTimes(1)
  expect(updates.updateDialogOpen.value).toBe(true)

  answer = { ...newer, update_available: false }
  await updates.checkForUpdate('startup')
  expect(updates.updateDialogOpen.value).toBe(false)
})

test('a check of another channel takes the place of the running one, whose answer no longer counts', async () => {
  let answerLate = (_release: unknown) => {}
  apiRequest.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)))
  const first = updates.checkForUpdate('startup')
  await settle()
  await updates.checkForUpdate('manual', 'internal')
  expect(apiRequest.mock.lastCall?.[1].query).toMatchObject({ channel: 'internal', current: '1.0.0' })
  answerLate({ ...newer, mandatory: true })
  expect(await first).toBeNull()
  expect(updates.updateMandatory.value).toBe(false)
})

test('checks run at the start, about every ten minutes and when the user comes back, until they are stopped', async () => {
  const user = ref<number>()
  updates.startUpdateChecks(() => user.value)
  await settle()
  expect(apiRequest).toHaveBeenCalledTimes(1)
  window.dispatchEvent(new Event('focus'))
  pushes.resume!()
  await settle()
  expect(apiRequest).toHaveBeenCalledTimes(1)

  await vi.advanceTimersByTimeAsync(6 * MINUTE)
  user.value = 7
  await nextTick()
  await settle()
  expect(apiRequest).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(11 * MINUTE)
  expect(apiRequest).toHaveBeenCalledTimes(3)
  // The user puts the clock back.
  vi.setSystemTime(Date.now() - 60 * MINUTE)
  window.dispatchEvent(new Event('focus'))
  await settle()
  expect(apiRequest).toHaveBeenCalledTimes(4)

  updates.stopUpdateChecks()
  expect(pushes).toEqual({})
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  window.dispatchEvent(new Event('focus'))
  await settle()
  expect(apiRequest).toHaveBeenCalledTimes(4)
})

const own = artifact('windows', 'x64')
test.each([
  ['downloads by itself', [own], 'downloaded', null],
  ['falls back to the installer after a failure', [own], 'error', 'https://dl/windows-x64'],
  ['can only be installed by hand', [{ ...own, auto_update: false }], null, 'https://dl/windows-x64'],
  [
    'has an installer for another processor',
    [artifact('windows', 'arm64')],
    null,
    'https://dl/windows-arm64',
  ],
  ['has nothing for this system', [artifact('macos', 'x64')], null, 'https://www.vostrala.com/download'],
])('a release that %s', async (_case, artifacts, downloaded, opened) => {
  answer = { ...newer, latest: { ...newer.latest, artifacts } }
  machine.download.mockResolvedValue({ status: downloaded })
  await updates.checkForUpdate()
  // Two clicks must start only one download.
  await Promise.all([updates.downloadUpdate(), updates.downloadUpdate()])
  expect(machine.download).toHaveBeenCalledTimes(downloaded ? 1 : 0)
  expect(machine.openExternal.mock.calls).toEqual(opened ? [[opened]] : [])
})

test('the second edition is never sent to the public site', async () => {
  Object.assign(machine.info, { variant: 'wandertuft' })
  answer = { ...newer, variant: 'wandertuft', latest: { ...newer.latest, artifacts: [] } }
  await updates.checkForUpdate()
  await expect(updates.downloadUpdate()).rejects.toThrow('此版本尚无匹配的 Wandertuft 安装包')
  expect(machine.openExternal).not.toHaveBeenCalled()
})

test('what was found on the internal channel is fetched from there', async () => {
  await updates.checkForUpdate('manual', 'internal')
  await updates.downloadUpdate()
  expect([machine.downloadInternal, machine.download].map(({ mock }) => mock.calls.length)).toEqual([1, 0])
})
