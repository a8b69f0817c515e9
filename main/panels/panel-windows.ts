/*
 * Opens the hosting partner's pages in windows of their own and keeps those windows within the
 * addresses of their kind. A request first looks for the host's window and brings it to the front;
 * otherwise a guarded window is created, registered and then loaded. Main-frame navigation,
 * redirects and new windows go through the same check, and what it refuses is handed to the
 * system's browser if the policy for external addresses permits. The two kinds keep separate
 * window sets, so a host can have one window of each.
 */
import { redactSecrets } from '@vostrala/obs/redact'
import type { BrowserWindow, Shell } from 'electron'
import type { CloudPanelRequest } from '../../bridge'
import { isAllowedExternalUrl } from '../runtime/url-policy'
import { ABORTED, loadFirstPage, openForeignWindow, type WindowShell } from './foreign-window'
import { allows, cloudHostWeb, cloudPanel, type PanelKind } from './panel-kinds'
import { createWindowSet } from './window-set'

interface Deps {
  electron: WindowShell & { shell: Pick<Shell, 'openExternal'> }
  mainWindow: () => BrowserWindow | null
}

export type PanelWindows = ReturnType<typeof createPanelWindows>

/** Creates a window that shows only the partner's pages. All other addresses open in the system's browser. */
function createExternalPanelWindow(
  { electron, mainWindow }: Deps,
  kind: PanelKind,
  { hostId, title }: CloudPanelRequest,
): BrowserWindow {
  const options = { ...kind.frame, title, partition: kind.partition(hostId) }
  const window = openForeignWindow(electron, mainWindow(), options)
  const { webContents: contents } = window

  function openOutside(url: string) {
    if (!isAllowedExternalUrl(url)) return
    electron.shell
      .openExternal(url)
      .catch((error: unknown) => console.warn('[cloud-panel] 外部链接打不开', error))
  }

  contents.setWindowOpenHandler(({ url }) => {
    // A failed load is logged below.
    if (allows(kind, url)) window.loadURL(url).catch(() => {})
    else openOutside(url)
    // Denied in both cases: an allowed page has been loaded into this window instead of a second
    // one.
    return { action: 'deny' }
  })
  const keepInside = (event: { url: string; isMainFrame: boolean; preventDefault: () => void }) => {
    // Frames within a page may go elsewhere; the address of the window itself is what counts.
    if (!event.isMainFrame || allows(kind, event.url)) return
    event.preventDefault()
    openOutside(event.url)
  }
  contents.on('will-navigate', keepInside)
  contents.on('will-redirect', keepInside)
  contents.on('did-fail-load', (_event, code, description, url) => {
    if (code !== ABORTED) console.warn('[cloud-panel] 页面加载失败', code, description, redactSecrets(url))
  })
  return window
}

/** The cloud hosting partner's pages, one window for each host and kind. */
export function createPanelWindows(deps: Deps) {
  function createOpener(kind: PanelKind) {
    const windows = createWindowSet<number>()

    async function open(request: CloudPanelRequest) {
      // An open window keeps its page: the address and title of the new request are not used.
      if (windows.focus(request.hostId)) return
      const window = createExternalPanelWindow(deps, kind, request)
      // Registered before the load, so a second request meanwhile finds this window, and
      // `closeAll` reaches it too.
      windows.add(request.hostId, window)
      try {
        await loadFirstPage(window, request.url)
      } catch (error) {
        // The empty window must close: the next try would only bring it to the front instead of loading the page.
        if (!window.isDestroyed()) window.close()
        throw kind.notLoaded ? new Error(kind.notLoaded) : error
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
