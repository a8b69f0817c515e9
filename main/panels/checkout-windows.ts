import type { BrowserWindow } from 'electron'
import type { DeepLink } from '../../bridge'
import { refuse } from '../ipc/registry'
import { isAlipayNavigationUrl, matchPaymentReturn } from './checkout-addresses'
import {
  loadFirstPage,
  openForeignWindow,
  type ForeignWindowOptions,
  type WindowShell,
} from './foreign-window'
import { createWindowSet } from './window-set'

const FRAME: ForeignWindowOptions = {
  title: '支付宝收银台',
  width: 1080,
  height: 780,
  minWidth: 800,
  minHeight: 600,
  // Without the prefix `persist:`, cookies are kept in memory only, so no payment login outlives the client.
  partition: 'alipay-checkout',
}

interface Deps {
  electron: WindowShell
  mainWindow: () => BrowserWindow | null
  /** Takes the user back to the main window, whose page then asks for the order's outcome. */
  openDeepLink: (link: DeepLink) => void
}

export type CheckoutWindows = ReturnType<typeof createCheckoutWindows>

/** The payment provider's checkout, one window for each order. */
export function createCheckoutWindows({ electron, mainWindow, openDeepLink }: Deps) {
  const windows = createWindowSet<string>()

  function guard(window: BrowserWindow, orderNo: string, checkoutUrl: string) {
    const { webContents: contents } = window
    const finish = () => {
      openDeepLink({ kind: 'payment', orderNo })
      windows.close(orderNo)
    }
    contents.setWindowOpenHandler(({ url }) => {
      if (matchPaymentReturn(url, checkoutUrl)) finish()
      else if (isAlipayNavigationUrl(url)) window.loadURL(url).catch(() => {})
      return { action: 'deny' }
    })
    const keepInside = (event: { url: string; preventDefault: () => void }) => {
      const isReturn = matchPaymentReturn(event.url, checkoutUrl)
      if (!isReturn && isAlipayNavigationUrl(event.url)) return
      event.preventDefault()
      if (isReturn) finish()
    }
    contents.on('will-navigate', keepInside)
    contents.on('will-redirect', keepInside)
  }

  return {
    async openCheckoutWindow(orderNo: string, checkoutUrl: string) {
      if (windows.focus(orderNo)) return
      const window = openForeignWindow(electron, mainWindow(), FRAME)
      windows.add(orderNo, window)
      guard(window, orderNo, checkoutUrl)
      try {
        await loadFirstPage(window, checkoutUrl)
      } catch {
        // The load also fails if the user has paid and returns, or closes the window. This is no error.
        if (window.isDestroyed() || !windows.holds(orderNo, window)) return
        windows.close(orderNo)
        refuse('支付宝收银台加载失败，请重新打开')
      }
    },
    closeCheckoutWindow: windows.close,
    closeAllCheckoutWindows: windows.closeAll,
  }
}
