/*
 * Runs the panel and checkout windows through their channels against a fake shell. `beforeEach`
 * builds both on `FakeWindow`, whose constructor records the instance in `windows`, and `call`
 * sends a request as a page would. A load stays pending until the test resolves or fails it
 * through `settle`, so the tests decide what happens while a page is still loading. The windows
 * are created before the code first waits, which is why `windows[0]` can be used right after a
 * `call` without `await`.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, expect, test, vi } from 'vitest'
import { registryWithPages } from '../ipc/pages.fixture'
import { createCheckoutWindows, createPanelWindows, serveCheckout, servePanels } from './index'

let windows: FakeWindow[]

/** A window whose page loads, fails and navigates when the test says so. */
class FakeWindow extends EventEmitter {
  openHandler!: (details: { url: string }) => { action: string }
  loaded: string[] = []
  isGone = false
  minimized = false
  focus = vi.fn()
  restore = vi.fn()
  /**
   * Belongs to the latest `loadURL`; an earlier load that is still pending can't be settled any
   * more.
   */
  settle!: { resolve: () => void; reject: (error: Error) => void }
  webContents = Object.assign(new EventEmitter(), {
    session: { setPermissionRequestHandler() {}, setPermissionCheckHandler() {} },
    setWindowOpenHandler: (handler: FakeWindow['openHandler']) => void (this.openHandler = handler),
  })

  constructor(readonly options: { title: string; x?: number; y?: number }) {
    super()
    windows.push(this)
  }
  loadURL(url: string) {
    this.loaded.push(url)
    return new Promise<void>((resolve, reject) => (this.settle = { resolve, reject }))
  }
  fail(errno: number) {
    this.settle.reject(Object.assign(new Error(`load failed (${errno})`), { errno }))
  }
  /** Navigates the page. Returns whether the window allows this. If not, the first load fails, as in the shell. */
  navigate(url: string, name = 'will-navigate') {
    const event = { url, isMainFrame: true, preventDefault: vi.fn() }
    this.webContents.emit(name, event)
    const isAllowed = event.preventDefault.mock.calls.length === 0
    // The number -3 is `ABORTED`. Settling a promise twice has no effect, so a second refused
    // navigation does no harm.
    if (!isAllowed) this.fail(-3)
    return isAllowed
  }
  isMinimized = () => this.minimized
  isDestroyed = () => this.isGone
  /**
   * An ordinary close emits both events, in this order; `destroy` emits just `closed`. The window
   * set has to forget the window in either case.
   */
  close() {
    this.emit('close')
    this.destroy()
  }
  destroy() {
    this.isGone = true
    this.emit('closed')
  }
}

const main = { getBounds: vi.fn() }
/**
 * The area starts at y 25 instead of 0, so a placement that ignored the display's offset would
 * fail.
 */
const screen = { getDisplayMatching: () => ({ workArea: { x: 0, y: 25, width: 1920, height: 1000 } }) }
const openExternal = vi.fn(async (_url: string) => {})
const openDeepLink = vi.fn()
let call: ReturnType<typeof registryWithPages>['ask']
let panels: ReturnType<typeof createPanelWindows>
let checkout: ReturnType<typeof createCheckoutWindows>

beforeEach(() => {
  vi.clearAllMocks()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  windows = []
  main.getBounds.mockReturnValue({ x: 100, y: 80, width: 1400, height: 760 })
  const electron = { BrowserWindow: FakeWindow, screen, shell: { openExternal } } as never
  const mainWindow = () => main as never
  panels = createPanelWindows({ electron, mainWindow })
  checkout = createCheckoutWindows({ electron, mainWindow, openDeepLink })

  const { registry, ask } = registryWithPages()
  servePanels(registry, panels)
  serveCheckout(registry, checkout)
  call = ask
})

const panel = (hostId: number, url = 'https://panel.nimbrel.com/hosts/1', title = '') => ({
  hostId,
  url,
  title,
})

test('a host has one panel, over the main window; signing out closes them all', async () => {
  const first = call('app:open-cloud-panel', panel(1, undefined, '长'.repeat(80)))
  // The panel is 1280 by 820. x is 100 + (1400 - 1280) / 2 = 160, and y is 80 + (760 - 820) / 2 =
  // 50, which lies within the display. The title is cut from 80 characters to 60.
  expect(windows[0]!.options).toMatchObject({ title: '长'.repeat(60), x: 160, y: 50 })
  windows[0]!.settle.resolve()
  await first
  windows[0]!.minimized = true
  await call('app:open-cloud-panel', panel(1))
  expect([windows[0]!.restore, windows[0]!.focus].map((spy) => spy.mock.calls.length)).toEqual([1, 1])
  // This load never settles, so closing must also reach a window that is still loading.
  void call('app:open-cloud-panel', panel(2))
  expect(windows).toHaveLength(2)
  panels.closePanelWindows()
  expect(windows.every(({ isGone }) => isGone)).toBe(true)
})

// Centring gives x 0 + (380 - 1280) / 2 = -450 and y 25 + (560 - 820) / 2 = -105, which are raised
// to 0 and 25. At the bottom right, 1090 and 335 are lowered to 640 and 205, the last places where
// 1280 by 820 fits.
test.each([
  ['top left', { x: 0, y: 25 }, { x: 0, y: 25 }],
  ['bottom right', { x: 1540, y: 465 }, { x: 640, y: 205 }],
])('over a small main window at the %s, a panel stays on the display', (_where, corner, place) => {
  main.getBounds.mockReturnValue({ ...corner, width: 380, height: 560 })
  void call('app:open-cloud-panel', panel(1))
  expect(windows[0]!.options).toMatchObject(place)
})

test.each([
  ['app:open-cloud-panel', null, '云主机不合法'],
  ['app:open-cloud-panel', panel(0), '云主机不合法'],
  ['app:open-cloud-panel', panel(1, 'http://panel.nimbrel.com/'), '不允许打开该面板地址'],
  ['app:open-cloud-panel', panel(1, 'https://games.nimbrel.com/'), '不允许打开该面板地址'],
  ['app:open-cloud-host-web', panel(1, 'http://me:pw@a.games.nimbrel.com/'), '不允许打开该后台地址'],
  ['app:open-cloud-host-web', panel(1, 'http://othergames.nimbrel.com/'), '不允许打开该后台地址'],
] as const)('%s refuses %j', async (channel, request, sentence) => {
  await expect(call(channel, request)).rejects.toThrow(sentence)
  expect(windows).toEqual([])
})

test.each([
  ['https://panel.nimbrel.com/files', true, []],
  ['https://example.com/', false, ['https://example.com/']],
  ['file:///etc/passwd', false, []],
])('a panel that leads to %s', (url, staysInside, outside) => {
  // A refused navigation below makes the first load fail, so this rejection is expected.
  call('app:open-cloud-panel', panel(1)).catch(() => {})
  const window = windows[0]!
  expect(window.openHandler({ url })).toEqual({ action: 'deny' })
  expect(window.loaded.slice(1)).toEqual(staysInside ? [url] : [])
  for (const name of ['will-navigate', 'will-redirect']) expect(window.navigate(url, name)).toBe(staysInside)
  // One call each for the new window, the navigation and the redirect. The `file:` address isn't
  // passed to the system either.
  expect(openExternal.mock.calls.flat()).toEqual([...outside, ...outside, ...outside])
})

// The panel has no `notLoaded`, so the shell's own error comes through; the game's page replaces
// it with a sentence of its own.
test.each([
  ['app:open-cloud-panel', 'https://panel.nimbrel.com/', 'load failed (-105)'],
  ['app:open-cloud-host-web', 'http://a.games.nimbrel.com:8080/', '游戏后台打不开，确认这台云主机已经启动'],
] as const)(
  '%s: a page that fails to load leaves no window, so the next try starts anew',
  async (channel, url, text) => {
    const opening = call(channel, panel(1, url))
    windows[0]!.fail(-105)
    await expect(opening).rejects.toThrow(text)
    expect(windows[0]!.isGone).toBe(true)
    void call(channel, panel(1, url))
    expect(windows).toHaveLength(2)
  },
)

test('a page that sends its visitor on before it is complete has loaded', async () => {
  const opening = call('app:open-cloud-host-web', panel(1, 'http://a.games.nimbrel.com/'))
  // Without this event the abort would count as a failed load, and the window would be closed.
  windows[0]!.webContents.emit('did-navigate')
  windows[0]!.fail(-3)
  await opening
  expect(windows[0]!.isGone).toBe(false)
})

const back = (receipt: string) =>
  `https://api.vostrala.com/api/v1/pay/return/alipay/main?receipt=${receipt.repeat(43)}`
const checkoutUrl = `https://openapi.alipay.com/gateway.do?${String(
  new URLSearchParams({
    method: 'alipay.trade.page.pay',
    sign_type: 'RSA2',
    sign: 'x',
    biz_content: '{"product_code":"FAST_INSTANT_TRADE_PAY"}',
    return_url: back('r'),
  }),
)}`

test.each(['will-navigate', 'will-redirect'])(
  'a payment that comes back by %s while the checkout still loads is no failure',
  async (name) => {
    const opening = call('app:open-payment-window', 'VSL1', checkoutUrl)
    // The return is stopped in the window, and the fake then fails the first load with -3. By that
    // time the window is gone, so the opening ends quietly.
    expect(windows[0]!.navigate(back('r'), name)).toBe(false)
    await opening
    expect(openDeepLink.mock.calls).toEqual([[{ kind: 'payment', orderNo: 'VSL1' }]])
    expect(windows[0]!.isGone).toBe(true)
  },
)

test('a return for another order is a foreign address', async () => {
  const opening = call('app:open-payment-window', 'VSL1', checkoutUrl)
  expect(windows[0]!.navigate(back('s'), 'will-redirect')).toBe(false)
  await expect(opening).rejects.toThrow('支付宝收银台加载失败，请重新打开')
  expect(openDeepLink).not.toHaveBeenCalled()
  expect(windows[0]!.isGone).toBe(true)
})

test.each([
  ['the user closes it', () => windows[0]!.close()],
  ['it is destroyed', () => windows[0]!.destroy()],
  ['the page closes it', () => void call('app:close-payment-window', 'VSL1')],
  ['the user signs out', () => checkout.closeAllCheckoutWindows()],
])('a checkout that is still loading when %s ends without an error', async (_case, close) => {
  const opening = call('app:open-payment-window', 'VSL1', checkoutUrl)
  close()
  // A number other than -3 shows that the checkout goes by the state of its window, not by the
  // kind of error.
  windows[0]!.fail(-2)
  await opening
  expect(windows[0]!.isGone).toBe(true)
  // A second window proves that the closed one was forgotten, since a remembered one would only be
  // focused.
  void call('app:open-payment-window', 'VSL1', checkoutUrl)
  expect(windows).toHaveLength(2)
})

test('an order has one checkout, which opens further pages of the provider in itself', async () => {
  void call('app:open-payment-window', 'VSL1', checkoutUrl)
  await call('app:open-payment-window', 'VSL1', checkoutUrl)
  const [window] = windows
  window!.openHandler({ url: 'https://example.com/' })
  window!.openHandler({ url: 'https://render.alipay.com/help' })
  expect(windows).toHaveLength(1)
  expect(window!.loaded).toEqual([checkoutUrl, 'https://render.alipay.com/help'])
  window!.openHandler({ url: back('r') })
  expect(openDeepLink).toHaveBeenCalledOnce()
})

test.each([
  ['VSL 1', checkoutUrl, '支付订单不合法'],
  ['VSL1', null, '支付页面地址无效'],
  ['VSL1', 'https://openapi.alipay.com/', '支付页面地址无效，请重新下单'],
])('the checkout refuses %j with %j', async (orderNo, url, sentence) => {
  // An `Error` makes `toThrow` compare the whole message. As plain text, the shorter sentence
  // would also match the longer one.
  await expect(call('app:open-payment-window', orderNo, url)).rejects.toThrow(new Error(sentence))
})
