import type { BrowserWindow, WebContents, WebContentsDidStartNavigationEventParams } from 'electron'
import type { DeepLink } from '../../bridge'
import type { Push } from '../ipc/push'
import { parseDeepLink } from './deep-link'

interface Deps {
  mainWindow: () => BrowserWindow | null
  /** Shows the main window, and makes one when there is none. */
  openMainWindow: () => void
  /** Whether start-up has made its main window; until then a link only waits for it. */
  isStarted: () => boolean
  isAppPage: (url: string) => boolean
  push: Push
}

export type DeepLinks = ReturnType<typeof createDeepLinks>

/** Brings links to the main window's page: the newest waits until the page asks, later ones are pushed. */
export function createDeepLinks({ mainWindow, openMainWindow, isStarted, isAppPage, push }: Deps) {
  let pending: DeepLink | null = null
  /** Pages that have asked for a link. From then on, new links are pushed to them. */
  const listening = new WeakSet<WebContents>()

  function listenUntilNextDocument(page: WebContents) {
    listening.add(page)
    function leave() {
      page.off('did-start-navigation', navigates).off('render-process-gone', leave)
      listening.delete(page)
    }
    function navigates({ url, isMainFrame, isSameDocument }: WebContentsDidStartNavigationEventParams) {
      // An address that isn't the client's own opens outside of it. This page then stays, and must still get new links.
      if (isMainFrame && !isSameDocument && isAppPage(url)) leave()
    }
    page.on('did-start-navigation', navigates).on('render-process-gone', leave)
  }

  function openDeepLink(link: DeepLink) {
    pending = link
    if (mainWindow() || isStarted()) openMainWindow()
    const page = mainWindow()?.webContents
    if (!page || !listening.has(page)) return
    pending = null
    push(page, 'deeplink:open', link)
  }

  return {
    openDeepLink,

    handleDeepLink(text: string | undefined) {
      const link = text ? parseDeepLink(text) : null
      if (link) openDeepLink(link)
    },

    takeDeepLink(page: WebContents): DeepLink | null {
      if (!listening.has(page)) listenUntilNextDocument(page)
      const link = pending
      pending = null
      return link
    },
  }
}
