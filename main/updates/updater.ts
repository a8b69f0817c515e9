import { existsSync } from 'node:fs'
import { ApiError, type ApiErrorEnvelope } from '@vostrala/api/error'
import type { AppUpdater } from 'electron-updater'
import type { UpdateState } from '../../bridge'

const VARIANT = 'offline'

/** The part of the updating library that the client uses. It is loaded at the first request, not at the start. */
export type UpdaterLibrary = Pick<
  AppUpdater,
  | 'on'
  | 'once'
  | 'setFeedURL'
  | 'checkForUpdates'
  | 'downloadUpdate'
  | 'quitAndInstall'
  | 'autoDownload'
  | 'autoInstallOnAppQuit'
  | 'allowDowngrade'
  | 'disableDifferentialDownload'
  | 'logger'
>

interface Deps {
  platform: NodeJS.Platform
  arch: string
  version: string
  apiOrigin: string
  isSupported: boolean
  load: () => Promise<UpdaterLibrary>
  /** Read for each request, since both can change. */
  settings: () => { channel: string; deviceId: string }
  isQuitting: () => boolean
  /** Does everything that must happen before the client quits, and returns whether the installer may start. */
  prepareInstall: () => Promise<boolean>
  /** Called if the client is ready to quit but the installer hasn't started. */
  onInstallFailed: (message: string) => void
  onState: (state: UpdateState) => void
}

export type Updater = ReturnType<typeof createUpdater>

/** Returns the platform's reason for a refused request, which the library buries in a long text. Null: no refusal. */
function refusalIn(error: object): string | null {
  const { statusCode, description } = error as { statusCode?: unknown; description?: unknown }
  if (typeof statusCode !== 'number') return null
  const [, body = '{}'] = /\sData:\s*(\{.*\})\s*$/s.exec(String(description)) ?? []
  try {
    return new ApiError(statusCode, JSON.parse(body) as ApiErrorEnvelope).message
  } catch {
    return new ApiError(statusCode).message
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/** Returns the failure for the page. With `isRefusal`, the text is the platform's own. The library logs the details. */
function failed(error: unknown): Partial<UpdateState> {
  const refusal = error instanceof Error ? refusalIn(error) : null
  return {
    status: 'error',
    error: refusal ?? messageOf(error),
    isRefusal: refusal === null ? undefined : true,
  }
}

export function createUpdater(deps: Deps) {
  const { platform, arch, version } = deps
  const noProgress = { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0 }
  let state: UpdateState = {
    status: deps.isSupported ? 'idle' : 'unsupported',
    version: null,
    ...noProgress,
    error: null,
  }
  let library: Promise<UpdaterLibrary> | null = null
  let running = false
  let downloaded: { updater: UpdaterLibrary; files: string[] } | null = null

  function update(change: Partial<UpdateState>): UpdateState {
    state = { ...state, ...change }
    deps.onState(state)
    return state
  }

  async function setupUpdater(): Promise<UpdaterLibrary> {
    const updater = await deps.load()
    updater.autoDownload = false
    updater.autoInstallOnAppQuit = true
    updater.allowDowngrade = false
    updater.disableDifferentialDownload = false
    updater.logger = {
      debug: () => {},
      info: () => {},
      warn: (message: unknown) => console.warn('[updater]', message),
      error: (message: unknown) => console.error('[updater]', message),
    }
    updater.on('checking-for-update', () => update({ status: 'checking', error: null }))
    updater.on('update-available', (info) => update({ status: 'available', version: info.version }))
    updater.on('update-not-available', (info) => update({ status: 'not-available', version: info.version }))
    updater.on('download-progress', ({ percent, transferred, total, bytesPerSecond }) =>
      update({ status: 'downloading', percent, transferred, total, bytesPerSecond }),
    )
    updater.on('update-downloaded', (info) =>
      update({ status: 'downloaded', version: info.version, percent: 100 }),
    )
    updater.on('error', (error) => update(failed(error)))
    return updater
  }

  function feedAddress(channel: string): string {
    const query = new URLSearchParams({
      platform,
      arch,
      version,
      variant: VARIANT,
      device_id: deps.settings().deviceId,
    })
    return `${deps.apiOrigin}/api/v1/public/client/feed/${encodeURIComponent(channel)}/?${query}`
  }

  return {
    getUpdateState: () => state,

    async checkAndDownloadUpdate(override?: string): Promise<UpdateState> {
      if (!deps.isSupported || running || state.status === 'downloaded') return state
      running = true
      try {
        // If the library fails to load, the next call tries again.
        const updater = await (library ??= setupUpdater()).catch((error: unknown) => {
          library = null
          throw error
        })
        const url = feedAddress(override ?? deps.settings().channel)
        updater.setFeedURL({ provider: 'generic', url, useMultipleRangeRequest: false })
        const found = await updater.checkForUpdates()
        if (!found?.isUpdateAvailable) return update({ status: 'not-available' })
        const { variant = VARIANT } = found.updateInfo as { variant?: unknown }
        if (variant !== VARIANT) throw new Error('更新源客户端变体不匹配，已停止下载')
        update({ status: 'downloading', ...noProgress })
        // Set before the download: on macOS the user may install the update long before `downloadUpdate` returns.
        downloaded = { updater, files: [] }
        downloaded.files = await updater.downloadUpdate()
      } catch (error) {
        update(failed(error))
      } finally {
        running = false
      }
      return state
    },

    async quitAndInstallUpdate() {
      if (state.status !== 'downloaded' || deps.isQuitting() || !downloaded) return
      const { updater, files } = downloaded
      try {
        // A virus scanner may have removed the installer. The library would quit the client without noticing it.
        if (!files.every((file) => existsSync(file))) throw new Error('安装包已不存在，请重新下载')
        if (!(await deps.prepareInstall())) return
      } catch (error) {
        return void update(failed(error))
      }
      const fail = (error: unknown) => deps.onInstallFailed(messageOf(error))
      // If the installer can't start, the library emits this event, immediately or a moment later.
      updater.once('error', fail)
      try {
        updater.quitAndInstall(platform === 'win32', true)
      } catch (error) {
        fail(error)
      }
    },

    /** Keeps the download, but doesn't install it when the client quits now. */
    postponeInstall() {
      if (downloaded) downloaded.updater.autoInstallOnAppQuit = false
    },
  }
}
