import type { BrowserWindow, Shell } from 'electron'
import { redactSecrets } from '@vostrala/obs/redact'
import type { CloudPanelRequest } from '../../bridge'
import { isAllowedExternalUrl } from '../app/url-policy'
import { ABORTED, loadFirstPage, openForeignWindow } from './foreign-window'
import { allows, cloudHostWeb, cloudPanel, type PanelKind } from './panel-kinds'
import { createWindowSet } from './window-set'

interface Deps {
  electron: { BrowserWindow: typeof BrowserWindow; shell: Pick<Shell, 'openExternal'> }
  mainWindow: () => BrowserWindow | null
}

export type PanelWindows = ReturnType<typeof createPanelWindows>

/** The cloud hosting partner's pages, one window for each host and kind. */
export function createPanelWindows({ electron, mainWindow }: Deps) {
  function openOutside(url: string) {
    if (!isAllowedExternalUrl(url)) return
    electron.shell
      .openExternal(url)
      .catch((error: unknown) => console.warn('[cloud-panel] 外部链接打不开', error))
  }

  /** The window stays with the partner; everything else opens in the system's browser. */
  function guard(window: BrowserWindow, kind: PanelKind) {
    const { webContents: contents } = window
    contents.setWindowOpenHandler(({ url }) => {
      // What fails to load is logged below.
      if (allows(kind, url)) window.loadURL(url).catch(() => {})
      else openOutside(url)
      return { action: 'deny' }
    })
    const keepInside = (event: { url: string; isMainFrame: boolean; preventDefault: () => void }) => {
      if (!event.isMainFrame || allows(kind, event.url)) return
      event.preventDefault()
      openOutside(event.url)
    }
    contents.on('will-navigate', keepInside)
    contents.on('will-redirect', keepInside)
    contents.on('did-fail-load', (_event, code, description, url) => {
      if (code !== ABORTED) console.warn('[cloud-panel] 页面加载失败', code, description, redactSecrets(url))
    })
  }

  function createOpener(kind: PanelKind) {
    const windows = createWindowSet<number>()

    async function open({ hostId, url, title }: CloudPanelRequest) {
      if (windows.focus(hostId)) return
      const options = { ...kind.frame, title, partition: kind.partition(hostId) }
      const window = openForeignWindow(electron.BrowserWindow, mainWindow(), options)
      windows.add(hostId, window)
      guard(window, kind)
      try {
        await loadFirstPage(window, url)
      } catch (error) {
        // An empty window would stay, and the next try would only bring that one to the front.
        if (!window.isDestroyed()) window.close()
        throw kind.notLoaded ? new Error(kind.notLoaded, { cause: error }) : error
      }
    }
    return { open, closeAll: windows.closeAll }
  }

  const panels = createOpener(cloudPanel)
  const hostPages = createOpener(cloudHostWeb)
  return {
    openCloudPanelWindow: panels.open,
    openCloudHostWebWindow: hostPages.open,
    closePanelWindows() {
      panels.closeAll()
      hostPages.closeAll()
    },
  }
}
