import type { IpcRegistry } from '../ipc/registry'
import { readCheckoutUrl, readOrderNumber } from './checkout-addresses'
import type { CheckoutWindows } from './checkout-windows'
import { cloudHostWeb, cloudPanel, readPanelRequest } from './panel-kinds'
import type { PanelWindows } from './panel-windows'

export function servePanels(registry: IpcRegistry, panels: PanelWindows) {
  registry.handle('app:open-cloud-panel', {
    from: 'anyone',
    read: (panel) => [readPanelRequest(cloudPanel, panel)],
    run: ([panel]) => panels.openCloudPanelWindow(panel),
  })
  registry.handle('app:open-cloud-host-web', {
    from: 'anyone',
    read: (panel) => [readPanelRequest(cloudHostWeb, panel)],
    run: ([panel]) => panels.openCloudHostWebWindow(panel),
  })
}

export function serveCheckout(registry: IpcRegistry, checkout: CheckoutWindows) {
  registry.handle('app:open-payment-window', {
    from: 'main-frame',
    read: (orderNo, url) => [readOrderNumber(orderNo), readCheckoutUrl(url)],
    run: ([orderNo, url]) => checkout.openCheckoutWindow(orderNo, url),
  })
  registry.handle('app:close-payment-window', {
    from: 'main-frame',
    read: (orderNo) => [readOrderNumber(orderNo)],
    run: ([orderNo]) => checkout.closeCheckoutWindow(orderNo),
  })
}
