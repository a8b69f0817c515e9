export { serveCheckout, servePanels } from './channels'
export { createCheckoutWindows } from './checkout-windows'
export { createPanelWindows } from './panel-windows'
