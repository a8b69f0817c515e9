/*
 * Controls which window or screen a page may record. The page lists the sources and selects one,
 * which is held in `armed` for a limited time. When the page then asks for the recording, the
 * handler takes that choice and `grant` checks it against the request and the sources open at that
 * moment. Each failed check throws through `refuse`, and the handler turns this into a null
 * answer.
 */
import type { BrowserWindow, DesktopCapturer, DesktopCapturerSource, Session } from 'electron'
import type { MatchCaptureSource } from '../../bridge'
import { isText } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'

const ARMED_MS = 30_000
const THUMBNAIL = { width: 240, height: 135 }

/** Whether the system's sound can be recorded: on Windows, and on macOS with kernel version 22 or later. */
export const matchCaptureAudioSupported = (platform: NodeJS.Platform, kernelRelease: string) =>
  platform === 'win32' || (platform === 'darwin' && Number(kernelRelease.split('.')[0]) >= 22)

interface Deps {
  desktopCapturer: Pick<DesktopCapturer, 'getSources'>
  mainWindow: () => BrowserWindow | null
  audioSupported: boolean
  /**
   * The default clock counts from the start of the process, so a change of the system time doesn't
   * lengthen or shorten a choice.
   */
  now?: () => number
}

interface ArmedSource {
  id: string
  audio: boolean
  expiresAt: number
}

type DisplayMediaHandler = NonNullable<Parameters<Session['setDisplayMediaRequestHandler']>[0]>

type MatchCapture = ReturnType<typeof createMatchCapture>

/** Lets the page record only the source that the user has chosen in the last 30 s, once for each choice. */
export function createMatchCapture({
  desktopCapturer,
  mainWindow,
  audioSupported,
  now = () => performance.now(),
}: Deps) {
  let armed: ArmedSource | null = null
  // Stays as it is when a request takes `armed`, so `isMatchCaptureArmed` can still be true after
  // the choice has been used.
  let armedUntil = 0

  // A size of 0 spares the work of making thumbnails, which only the list for the page needs.
  const sources = (thumbnailSize = { width: 0, height: 0 }) =>
    desktopCapturer.getSources({ types: ['window', 'screen'], thumbnailSize })

  async function grant(taken: ArmedSource | null, request: Parameters<DisplayMediaHandler>[0]) {
    const window = mainWindow()
    if (!taken) return refuse('没有选好的采集来源')
    if (taken.expiresAt < now()) return refuse('采集来源已过期')
    if (!window) return refuse('主窗口不存在')
    if (request.frame !== window.webContents.mainFrame) return refuse('请求不是来自主窗口主 frame')
    if (!request.videoRequested) return refuse('没有请求画面')
    if (request.audioRequested && !taken.audio) return refuse('请求了声音但未选择采集声音')
    let open: DesktopCapturerSource[]
    try {
      // The sources are listed again because the chosen one may have closed since, and because the
      // answer needs the source object, not just its id.
      open = await sources()
    } catch (error) {
      return refuse(`列举采集来源失败：${error instanceof Error ? error.message : String(error)}`)
    }
    const video = open.find(({ id }) => id === taken.id) ?? refuse('采集来源已经关闭')
    return request.audioRequested ? { video, audio: 'loopback' as const } : { video }
  }

  return {
    isMatchCaptureArmed: () => armedUntil >= now(),

    async listCaptureSources(): Promise<MatchCaptureSource[]> {
      // The client's own window is left out of the list. Without a window this is undefined and
      // nothing is left out.
      const own = mainWindow()?.getMediaSourceId()
      const open = await sources(THUMBNAIL)
      return open
        .filter(({ id }) => id !== own)
        .map(({ id, name, thumbnail }) => ({ id, name, thumbnail: thumbnail.toDataURL() }))
    },

    async armMatchCaptureSource(id: string, audio: boolean) {
      if (!/^(window|screen):/.test(id)) refuse('采集来源无效')
      if (audio && !audioSupported) refuse('当前系统暂不支持采集游戏声音')
      const source = (await sources()).find((open) => open.id === id) ?? refuse('采集来源已经关闭')
      // The time starts after the listing above, so a slow listing doesn't shorten it. A choice
      // made at 5000 is valid until 35000.
      armedUntil = now() + ARMED_MS
      armed = { id, audio, expiresAt: armedUntil }
      return { name: source.name, audio }
    },

    matchCaptureRequestHandler: ((request, answer) => {
      const taken = armed
      // The choice is cleared before `grant` first waits, so a second request that comes meanwhile
      // finds nothing to take.
      armed = null
      // The error handler is the second argument and not a later `catch`, so an error thrown by
      // `answer` itself doesn't lead to a second answer.
      void grant(taken, request).then(answer, (error: Error) => {
        console.warn(`[match-capture] 拒绝屏幕采集：${error.message}`)
        // Null refuses the request. For an object without `video` the shell would throw an error.
        answer(null)
      })
    }) satisfies DisplayMediaHandler,
  }
}

export function serveMatchCapture(registry: IpcRegistry, capture: MatchCapture) {
  const otherwise = () => refuse('没有采集权限')
  registry.handle('match-capture:list-sources', {
    from: 'main-window',
    otherwise,
    run: () => capture.listCaptureSources(),
  })
  registry.handle('match-capture:select-source', {
    from: 'main-window',
    otherwise,
    // Both arguments must have the right type. A missing `audio` is refused and doesn't count as
    // false.
    read: (id, audio) => (isText(id) && typeof audio === 'boolean' ? [id, audio] : refuse('没有采集权限')),
    run: ([id, audio]) => capture.armMatchCaptureSource(id, audio),
  })
}
