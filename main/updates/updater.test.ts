import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { UpdateState } from '../../bridge'
import { createUpdater } from './updater'

function updaterWith(found: unknown, options: { isSupported?: boolean } = {}) {
  const library = Object.assign(new EventEmitter(), {
    setFeedURL: vi.fn(),
    checkForUpdates: vi.fn(async () => found),
    downloadUpdate: vi.fn(async () => {
      library.emit('download-progress', { percent: 40, transferred: 4, total: 10, bytesPerSecond: 2 })
      library.emit('update-downloaded', { version: '1.1.0' })
    }),
    quitAndInstall: vi.fn(),
  })
  const states: UpdateState['status'][] = []
  const prepareQuit = vi.fn(async () => {})
  const updater = createUpdater({
    platform: 'win32',
    arch: 'x64',
    version: '1.0.0',
    apiOrigin: 'https://api',
    isSupported: true,
    load: async () => library as never,
    settings: () => ({ channel: 'public', deviceId: 'device' }),
    isQuitting: () => false,
    prepareQuit,
    onState: ({ status }) => states.push(status),
    ...options,
  })
  return { updater, library, states, prepareQuit }
}
const release = { isUpdateAvailable: true, updateInfo: { version: '1.1.0' } }

test('downloads from the chosen channel, and installs once everything else is put away', async () => {
  const { updater, library, states, prepareQuit } = updaterWith(release)
  const first = updater.checkAndDownloadUpdate('internal')
  expect((await updater.checkAndDownloadUpdate()).status).toBe('idle')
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

  prepareQuit.mockImplementation(async () => expect(library.quitAndInstall).not.toHaveBeenCalled())
  await updater.quitAndInstallUpdate()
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
  await updater.quitAndInstallUpdate()
  expect([library.downloadUpdate.mock.calls, library.quitAndInstall.mock.calls]).toEqual([[], []])
})

test('where updates are not possible nobody asks the feed', async () => {
  const { updater, library } = updaterWith(release, { isSupported: false })
  expect((await updater.checkAndDownloadUpdate()).status).toBe('unsupported')
  expect(library.checkForUpdates).not.toHaveBeenCalled()
})
