/*
 * Runs the updater against a simulated library, from asking the feed to starting the installer.
 * `updaterWith` takes the result of the feed check and returns the updater with its mocks, the
 * reported states and the list of downloaded files. Tests usually download first, because an
 * install needs a finished download, and then change one thing: the file, the answer of
 * `prepareInstall` or an error from the library.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { UpdateState } from '../../bridge'
import { createUpdater } from './updater'

function updaterWith(found: unknown, options: { isSupported?: boolean } = {}) {
  // This test file serves as the downloaded installer, because the updater checks that the file
  // exists.
  const files = [import.meta.filename]
  const onInstallFailed = vi.fn()
  const library = Object.assign(new EventEmitter(), {
    setFeedURL: vi.fn(),
    checkForUpdates: vi.fn(async () => found),
    downloadUpdate: vi.fn(async () => {
      // The events come before the promise resolves, so the updater hears of progress and
      // completion while it still waits for the download.
      library.emit('download-progress', { percent: 40, transferred: 4, total: 10, bytesPerSecond: 2 })
      library.emit('update-downloaded', { version: '1.1.0' })
      return files
    }),
    quitAndInstall: vi.fn(),
  })
  // Only the status is kept, so two progress reports with different percentages look the same
  // here.
  const states: UpdateState['status'][] = []
  const prepareInstall = vi.fn(async () => true)
  const updater = createUpdater({
    platform: 'win32',
    arch: 'x64',
    version: '1.0.0',
    apiOrigin: 'https://api',
    isSupported: true,
    load: async () => library as never,
    settings: () => ({ channel: 'public', deviceId: 'device' }),
    isQuitting: () => false,
    prepareInstall,
    onInstallFailed,
    onState: ({ status }) => states.push(status),
    ...options,
  })
  return { updater, library, states, prepareInstall, onInstallFailed, files }
}
const release = { isUpdateAvailable: true, updateInfo: { version: '1.1.0' } }

test('downloads from the chosen channel, and installs once everything else is put away', async () => {
  const { updater, library, states, prepareInstall } = updaterWith(release)
  const first = updater.checkAndDownloadUpdate('internal')
  // A second call during the first one gets the current state back and starts nothing, which is
  // why the feed is set only once below.
  expect((await updater.checkAndDownloadUpdate()).status).toBe('idle')
  // The last progress event said 40, yet a finished download reports 100.
  expect(await first).toMatchObject({ status: 'downloaded', version: '1.1.0', percent: 100 })
  expect(library.setFeedURL.mock.calls).toEqual([
    [
      {
        provider: 'generic',
        url: 'https://api/api/v1/public/client/feed/internal/?platform=win32&arch=x64&version=1.0.0&variant=offline&device_id=device',
        useMultipleRangeRequest: false,
      },
    ],
  ])
  expect(states).toEqual(['downloading', 'downloading', 'downloaded'])

  prepareInstall.mockImplementation(async () => library.quitAndInstall.mock.calls.length === 0)
  await updater.quitAndInstallUpdate()
  // The library takes these as a silent install and a restart of the client afterwards.
  expect(library.quitAndInstall).toHaveBeenCalledWith(true, true)
})

test.each([
  ['nothing new', { isUpdateAvailable: false }, { status: 'not-available' }],
  [
    "another edition's release",
    { ...release, updateInfo: { version: '1.1.0', variant: 'wandertuft' } },
    { status: 'error', error: '更新源客户端变体不匹配，已停止下载' },
  ],
])('%s: nothing is downloaded or installed', async (_case, found, expected) => {
  const { updater, library } = updaterWith(found)
  expect(await updater.checkAndDownloadUpdate()).toMatchObject(expected)
  // Asking for an install without a finished download must do nothing.
  await updater.quitAndInstallUpdate()
  expect([library.downloadUpdate.mock.calls, library.quitAndInstall.mock.calls]).toEqual([[], []])
})

/**
 * Imitates an error text that wraps the server's reply in request details. The address in it holds
 * the device id, which must not reach the page.
 */
const report = (data: string) =>
  `method: GET url: https://api/feed?device_id=device\n\n          Data:\n          ${data}\n          `
const refused = (statusCode: number, description: string | null) =>
  Object.assign(new Error(`${statusCode} ${description}\nHeaders: {}`), { statusCode, description })

// A JSON reply yields its own message with the quotes unescaped, an HTML page with status 503
// yields a fixed text, and a 404 without a description yields just its number.
test.each([
  [
    'in its own words',
    refused(403, report('{"error":{"message":"内测通道已关闭：\\"beta\\""}}')),
    '内测通道已关闭："beta"',
  ],
  ['by a gateway', refused(503, report('<h1>Service Unavailable</h1>')), '服务端暂时无法访问，请稍后重试'],
  ['without a word', refused(404, null), '请求失败（HTTP 404）'],
])('the page learns of a feed that refuses %s no more than that', async (_case, error, text) => {
  const { updater, library } = updaterWith(release)
  library.checkForUpdates.mockRejectedValue(error)
  expect(await updater.checkAndDownloadUpdate()).toMatchObject({ error: text, isRefusal: true })
})

test('an installer that is gone is found out before the client says goodbye', async () => {
  const { updater, files, prepareInstall } = updaterWith(release)
  await updater.checkAndDownloadUpdate()
  // This changes the very array that the download returned, so its path now leads to no file.
  files[0] += '.gone'
  await updater.quitAndInstallUpdate()
  expect(updater.getUpdateState()).toMatchObject({ status: 'error', error: '安装包已不存在，请重新下载' })
  // The check for the file has to come before `prepareInstall`, or the client would shut down its
  // work for nothing.
  expect(prepareInstall).not.toHaveBeenCalled()
})

test('no installer starts when the system began to go down during the goodbye', async () => {
  const { updater, library, prepareInstall } = updaterWith(release)
  await updater.checkAndDownloadUpdate()
  // The download is complete, so only this false answer keeps the installer from starting.
  prepareInstall.mockResolvedValue(false)
  await updater.quitAndInstallUpdate()
  expect(library.quitAndInstall).not.toHaveBeenCalled()
})

test('an installer that fails after the goodbye is told of once, and not tried at the restart', async () => {
  const { updater, library, onInstallFailed } = updaterWith(release)
  await updater.checkAndDownloadUpdate()
  await updater.quitAndInstallUpdate()
  // The first error after the install attempt is reported, and the second is swallowed.
  for (const text of ['blocked', 'again']) library.emit('error', new Error(text))
  updater.postponeInstall()
  expect(onInstallFailed.mock.calls).toEqual([['blocked']])
  // Postponing normally leaves the install to the next quit; after a failure that must stay off,
  // or the same installer would run again.
  expect(library).toHaveProperty('autoInstallOnAppQuit', false)
})

test('where updates are not possible nobody asks the feed', async () => {
  const { updater, library } = updaterWith(release, { isSupported: false })
  expect((await updater.checkAndDownloadUpdate()).status).toBe('unsupported')
  expect(library.checkForUpdates).not.toHaveBeenCalled()
})
