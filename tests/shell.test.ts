/*
 * Checks the life of the client as a desktop program: its window and tray, second starts,
 * quitting, crashes, system shutdown, and what pages may ask of the main process. Each test starts
 * its own client into the shared `client`, which `afterEach` stops, and the helpers read that
 * variable when they are called. The tests about quitting share a pattern: `sitInRoom` puts the
 * client into a state with something to sign off from, `goodbye` lists the sign-off requests that
 * the platform has received since, and `savedCursor` reads from disk what the page has saved.
 */
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { JSHandle, Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import type { MainWindowBridge } from '../bridge'
import { handlerText } from '../bridge/transport'
import { outsiderOutcome, senderRules, wrongRequests } from '../main/app/channel-rules.fixture'
import { holdBackChat, startClient, type Client } from './client'

// Some tests start a client, or its window, several times.
vi.setConfig({ testTimeout: 120_000 })

let client: Client
afterEach(() => client.stop())

/**
 * Repeats the check for up to 15 seconds while it throws or rejects, and passes on its result. A
 * check must therefore fail by throwing; returning false would end the wait.
 */
const soon = <T>(check: () => T) => vi.waitFor(check, 15_000)
/**
 * The handle keeps the bridge object in the page. Functions given to its `evaluate` run there as
 * well, so values from the test must be passed as an argument.
 */
const bridgeOf = (page: Page) => page.evaluateHandle('vostrala') as Promise<JSHandle<MainWindowBridge>>
/**
 * The bounds of a client that has no saved place, and those that `--reset-window` must restore.
 * `place` differs from them in all four numbers, so a value that wasn't carried over shows up.
 */
const standardPlace = { x: 260, y: 160, width: 1400, height: 760 }
const place = { x: 40, y: 50, width: 1000, height: 700 }

/** Returns the main window as soon as it shows its page. */
async function mainWindow() {
  // The page has to have content before the window is looked up. A window that is missing or still
  // hidden fails the match and is looked up again, which is why the result can't be undefined.
  await (await client.page()).waitForSelector('#app > *')
  return soon(async () => {
    const window = (await client.desktop.windows()).find(({ url }) => url.includes('/renderer/index.html'))
    expect(window).toMatchObject({ isVisible: true })
    return window!
  })
}

/**
 * Doesn't sign in itself. It waits for the navigation of a client that is expected to be signed in
 * already, for instance after its window was opened anew.
 */
async function signedInPage() {
  const page = await client.page()
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
  return page
}

test('the main window opens with the page of the client and keeps its place and size over a restart', async () => {
  client = await startClient()
  const { id, bounds } = await mainWindow()
  expect(bounds).toEqual(standardPlace)
  await client.desktop.resizeWindow(id, place)
  await client.restart()
  expect((await mainWindow()).bounds).toEqual(place)
  await client.restart(['--reset-window'])
  expect((await mainWindow()).bounds).toEqual(standardPlace)
})

test('a second start is handed to the client that runs', async () => {
  client = await startClient()
  const { id } = await mainWindow()
  // Minimising first gives the second start something to undo. The same `id` afterwards shows that
  // the existing window was restored and focused, not replaced.
  await client.evaluate(({ BrowserWindow }, window) => BrowserWindow.fromId(window)!.minimize(), id)
  expect(await client.startAgain()).toBe(0)
  await soon(async () =>
    expect(await mainWindow()).toMatchObject({ id, isMinimized: false, isFocused: true }),
  )
  expect(await client.desktop.windows()).toHaveLength(1)

  await client.desktop.resizeWindow(id, place)
  await client.startAgain(['--reset-window'])
  await soon(async () => expect(await mainWindow()).toMatchObject({ id, bounds: standardPlace }))
})

test('a window that was closed for good comes back from the tray and by a second start', async () => {
  client = await startClient({ platform: 'win32' })
  // With this preference off, closing the window destroys it and leaves just the tray. Otherwise
  // the page would live on in a hidden window and the `close` event below would not come.
  await (await bridgeOf(await client.signIn())).evaluate(({ prefs }) => prefs.set({ hideToTray: false }))
  await soon(async () =>
    expect(await client.desktop.menu('application')).toContainEqual(
      expect.objectContaining({ label: '社交' }),
    ),
  )
  for (const reopen of [
    () => client.desktop.clickTray(),
    () => client.desktop.chooseMenu('tray', '展开社交栏'),
    () => client.startAgain(),
  ]) {
    // Page and id are fetched in every round, since those of the round before belong to a
    // destroyed window.
    const page = await client.page()
    const { id } = await mainWindow()
    // The wait for `close` begins before the window is told to close, so the event can't slip by.
    await Promise.all([page.waitForEvent('close'), client.desktop.closeWindow(id)])
    await soon(async () => expect(await client.desktop.windows()).toEqual([]))
    await reopen()
    await signedInPage()
  }
})

test('the social drawer is narrowed by its whole edge, also where the header beside it drags the window', async () => {
  client = await startClient({ platform: 'win32' })
  const page = await client.signIn()
  await page.getByRole('navigation', { name: '社交导航' }).getByRole('button', { name: /^聊天/ }).click()
  const edge = page.getByRole('separator', { name: '调整社交层宽度' })
  const width = async () => Number(await edge.getAttribute('aria-valuenow'))
  const before = await width()
  const { x } = (await edge.boundingBox())!
  // Takes hold 4 pixels inside the edge, at a height of 10 where the header lies. The move to `x +
  // 34` is 30 pixels to the right, and the drawer gets narrower by just that: a width of 320 would
  // become 290.
  await page.mouse.move(x + 4, 10)
  await page.mouse.down()
  await page.mouse.move(x + 34, 10)
  await page.mouse.up()
  await expect.poll(width).toBe(before - 30)
})

test('without a tray the client ends with its window', async () => {
  client = await startClient({ platform: 'linux' })
  // The timer lets `evaluate` return before the page goes away; closing directly could break off
  // the call that is waiting for its answer.
  await (await bridgeOf(await client.page())).evaluate(({ window }) => void setTimeout(window.close))
  expect(await client.ended()).toBe(0)
})

/** Signs in and enters a room. `goodbye` returns the requests with which the client has signed off since then. */
async function sitInRoom() {
  holdBackChat(client)
  const bridge = await bridgeOf(await client.signIn())
  const { requests } = client.platform.controls
  // The launch report must have arrived before the requests are counted. It may go to the same
  // path as the exit report, and a late one would look like part of the goodbye.
  await soon(() => expect(requests.map(({ body }) => body.kind)).toContain('launch'))
  await bridge.evaluate(async ({ tray, chatCache }, userId) => {
    // The room with id 7 is what makes the client send `POST /rooms/7/leave`. The cursor `before`
    // is the baseline against which later saves are told apart.
    tray.setState({ room: { id: '7', name: '夜里开黑' }, micOn: false, unread: 0 })
    await chatCache.set(userId, { cursor: 'before' })
  }, client.platform.accounts[0]!.userId)
  const before = requests.length
  // Evaluated anew at each call, so it can be polled. Preflight requests are dropped. A body
  // without `kind` leaves a space at the end, which `trim` removes: `DELETE /auth/client-online `
  // becomes the last entry of `fullGoodbye`.
  const goodbye = () =>
    requests
      .slice(before)
      .filter(({ method, path }) => method !== 'OPTIONS' && /leave|client-lifecycle|client-online/.test(path))
      .map(({ method, path, body }) => [method, path, body.kind].join(' ').trim())
  return { bridge, goodbye }
}
/**
 * Compared as a whole list, so the order counts and a request that is sent twice fails the test.
 */
const fullGoodbye = ['POST /rooms/7/leave', 'POST /me/client-lifecycle exit', 'DELETE /auth/client-online']

/**
 * Reads the file itself instead of asking the client, so it also works after the client has ended
 * and proves that the value reached the disk.
 */
async function savedCursor() {
  const { userId } = client.platform.accounts[0]!
  const file = path.join(client.folder, 'data/account-cache', String(userId), 'chat.json')
  return JSON.parse(await readFile(file, 'utf8')).cursor
}

test('a quit is out of sight at once, ends although the platform hangs, and keeps what the page saves meanwhile', async () => {
  client = await startClient()
  const { bridge, goodbye } = await sitInRoom()
  const { hang } = client.platform.controls.next
  // Two of the three requests get no answer. The client has to give up on each of them and still
  // send the next one.
  for (const route of ['POST /rooms/7/leave', 'POST /me/client-lifecycle']) hang(route)
  await bridge.evaluate(({ app, chatCache }, userId) => {
    // Saves at the last possible moment, when the page is being left. The listener has to be in
    // place before `quit` is called.
    addEventListener('pagehide', () => void chatCache.set(userId, { cursor: 'last' }))
    app.quit()
  }, client.platform.accounts[0]!.userId)

  // While the first request hangs the second isn't sent yet, which gives a stable moment to look:
  // the window is already hidden, but the page hasn't saved its last cursor.
  await soon(() => expect(goodbye()).toEqual(fullGoodbye.slice(0, 1)))
  expect([await client.desktop.windows(), await savedCursor()]).toMatchObject([
    [{ isVisible: false }],
    'before',
  ])
  // A second request to quit doesn't start the goodbye again.
  expect(await client.quit()).toBe(0)
  // The list holds each request once, although quitting was requested twice, and the cursor
  // written during `pagehide` has made it to the disk.
  expect([goodbye(), await savedCursor()]).toEqual([fullGoodbye, 'last'])
})

const link = 'vostrala://event/spring-cup'

// Each row gives a platform, the starts that happen during the quit, and the arguments with which
// the client must come back. On win32 the newer link replaces the older one, `--reset-window` is
// kept although it came in a separate start, and `--other` is dropped.
test.each([
  [
    'win32',
    [
      () => client.startAgain(['vostrala://event/older']),
      () => client.startAgain(['--other', link]),
      () => client.startAgain(['--reset-window']),
    ],
    ['--reset-window', link],
  ],
  ['darwin', [() => client.desktop.openUrl(link), () => client.desktop.activate()], [link]],
] as const)(
  'on %s starts while the client quits show no window, and bring it back with the newest link',
  async (platform, starts, requests) => {
    // The link of the first start must not turn up among the arguments of the client that comes
    // back.
    client = await startClient({ platform, args: ['vostrala://open'] })
    await client.signIn()
    await client.quitSlowly(async () => {
      for (const start of starts) await start()
      expect(await client.desktop.windows()).toMatchObject([{ isVisible: false }])
    })

    expect(await client.comesBack()).toBe(true)
    await (await signedInPage()).waitForURL('**#/events/spring-cup')
    await mainWindow()
    // Returns the arguments after the application path, or `false` if the new process doesn't hold
    // the single-instance lock. That would fail the comparison too, so one check covers both.
    const args = await client.evaluate(
      ({ app }) =>
        app.hasSingleInstanceLock() && process.argv.slice(process.argv.indexOf(app.getAppPath()) + 1),
    )
    expect(args).toEqual(requests)
  },
)

test('an installed Mac client that has nobody to say goodbye to ends at Cmd+Q', async () => {
  client = await startClient({ platform: 'darwin', installedResources: path.resolve('resources') })
  await mainWindow()
  expect(await (await client.page()).evaluate('navigator.userAgent')).toContain('Macintosh')
  expect([await client.quit(), await client.comesBack()]).toEqual([0, false])
})

/**
 * Crashes the page and waits for the next finished load. It doesn't reload anything itself, so the
 * promise resolves only if the client brings the page back.
 */
const crashAndLoad = (window: number) =>
  client.evaluate(({ BrowserWindow }, which) => {
    const { webContents } = BrowserWindow.fromId(which)!
    webContents.forcefullyCrashRenderer()
    return new Promise<void>((resolve) => webContents.once('did-finish-load', () => resolve()))
  }, window)

/** Runs code in the main window through the main process, because Playwright gives up a page that has crashed. */
const inMainPage = (code: string) =>
  client.evaluate(
    ({ BrowserWindow }, source) => BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(source),
    code,
  )

test('a page that crashes in the tray comes back there, signed in and knowing that nobody sees it', async () => {
  client = await startClient({ platform: 'win32' })
  await client.signIn()
  const { id } = await mainWindow()
  // The preference for the tray is left alone here, so the window is hidden and keeps its id,
  // which the crash below needs.
  await client.desktop.closeWindow(id)
  await crashAndLoad(id)
  // Registers with the reloaded page, since the crash has wiped out everything that the old one
  // held. `void` keeps the result of the registration from being sent back to the test.
  await inMainPage('void vostrala.window.onVisibilityChange((now) => (window.isShown = now))')
  await soon(async () =>
    expect(await inMainPage(`[window.isShown, !!document.querySelector('[aria-label="主导航"]')]`)).toEqual([
      false,
      true,
    ]),
  )
  expect(await client.desktop.windows()).toMatchObject([{ isVisible: false }])
})

test('a page that crashes while the client quits holds nothing up', async () => {
  client = await startClient({ platform: 'win32' })
  const { goodbye } = await sitInRoom()
  const { id } = await mainWindow()
  // The hanging request keeps the goodbye unfinished, so the page crashes in the middle of
  // quitting. The exit code and the full list show that neither is held up by the lost page.
  client.platform.controls.next.hang('POST /me/client-lifecycle')
  await client.desktop.quit()
  await client.desktop.crashPage(id)
  expect([await client.ended(), goodbye()]).toEqual([0, fullGoodbye])
})

test('a crashed page is loaded again, and when it crashes at once the user decides', async () => {
  client = await startClient({ platform: 'win32' })
  const { id } = await mainWindow()
  await crashAndLoad(id)
  expect(await client.desktop.dialogs()).toEqual([])
  // The second crash follows the first at once, so the client asks instead of reloading. Both
  // calls must run together: the load that `crashAndLoad` waits for starts only after the dialog
  // is answered.
  await Promise.all([crashAndLoad(id), client.desktop.answerDialog('重新加载')])
  // No load follows this crash, because the answer is to close the window, so the helper that
  // waits for one can't be used.
  await client.desktop.crashPage(id)
  await client.desktop.answerDialog('关闭窗口')
  await soon(async () => expect(await client.desktop.windows()).toEqual([]))
  await client.desktop.clickTray()
  await soon(async () => expect(await client.desktop.windows()).toMatchObject([{ isVisible: true }]))
})

test('Windows gets the goodbye when it asks, and what was saved since is written when it ends the process', async () => {
  client = await startClient({ platform: 'win32' })
  const { bridge, goodbye } = await sitInRoom()
  await client.desktop.shutDown()
  await soon(() => expect(goodbye()).toEqual(fullGoodbye))
  // Saved after the goodbye is complete, so it must be the end of the session that brings this
  // value to the disk.
  await bridge.evaluate(
    ({ chatCache }, userId) => chatCache.set(userId, { cursor: 'last' }),
    client.platform.accounts[0]!.userId,
  )
  // The process ends during this call and can't answer it, so the rejection is the expected
  // outcome.
  await expect(client.desktop.endSession()).rejects.toThrow('has ended')
  expect([await savedCursor(), await client.comesBack()]).toEqual(['last', false])
})

test('with only the tray left Windows gets the goodbye too, and a start after a shutdown that was called off works', async () => {
  client = await startClient({ platform: 'win32' })
  const { bridge, goodbye } = await sitInRoom()
  await bridge.evaluate(({ prefs }) => prefs.set({ hideToTray: false }))
  // Closes the window for good, since the preference was switched off. The goodbye then has to
  // work without any page.
  await client.desktop.closeWindow((await mainWindow()).id)
  await soon(async () => expect(await client.desktop.windows()).toEqual([]))
  await client.desktop.shutDown()
  await soon(() => expect(goodbye()).toEqual(fullGoodbye))
  // The client has said goodbye but the system stays up. A start in this state must lead to a
  // fresh client that is signed in.
  await client.startAgain()
  expect(await client.comesBack()).toBe(true)
  await signedInPage()
})

test('a system that goes down gets the same goodbye, once, and the sign-in is kept', async () => {
  client = await startClient({ platform: 'darwin' })
  const { goodbye } = await sitInRoom()
  await client.desktop.shutDown()
  expect(await client.ended()).toBe(0)
  expect([goodbye(), await savedCursor()]).toEqual([fullGoodbye, 'before'])
  // The goodbye ends the online session but not the sign-in: the account must still be in the
  // preferences after the restart.
  await client.restart()
  const { accounts } = await (await bridgeOf(await client.page())).evaluate(({ prefs }) => prefs.get())
  expect(accounts).toHaveLength(1)
})

/** Opens a window that isn't the main one. `preload` is a script that runs before its page. */
async function openSideWindow(name: string, preload: string) {
  // Any built page would do, as the preload script decides what the window can ask for. The name
  // becomes the hash of the address, by which `client.page` finds the window.
  const file = path.resolve('out/renderer/voice-widget.html')
  await client.evaluate(
    ({ BrowserWindow }, { file, preload, name }) =>
      new BrowserWindow({ webPreferences: { preload } }).loadFile(file, { hash: name }),
    { file, preload, name },
  )
  return client.page(`#${name}`)
}

test('a page outside the main window gets every refusal, as the plain sentence', async () => {
  client = await startClient()
  await client.signIn()
  const preload = path.join(client.folder, 'intruder.cjs')
  // Exposes `invoke` itself, so the page can name any channel and isn't limited to what the real
  // bridge offers.
  await writeFile(
    preload,
    `const { contextBridge, ipcRenderer } = require('electron')
    contextBridge.exposeInMainWorld('invoke', (...request) => ipcRenderer.invoke(...request))`,
  )
  const intruder = await openSideWindow('intruder', preload)
  // Resolves to `{ reply }` when the channel answers and to the bare sentence when it refuses.
  // Electron wraps the message of a failed handler in text of its own, so the string goes through
  // `handlerText` before it is compared.
  async function ask(channel: string, args: unknown[] = []) {
    const outcome = await intruder.evaluate(
      (request) =>
        (window as any).invoke(...request).then(
          (reply: unknown) => ({ reply }),
          ({ message }: Error) => message,
        ),
      [channel, ...args],
    )
    return typeof outcome === 'string' ? handlerText(outcome) : outcome
  }

  // The channels that are reserved for particular senders. They are asked without arguments first,
  // except for the four that `oneWay` matches.
  const closed = [...senderRules['main-window'], ...senderRules['main-frame'], ...senderRules['voice-widget']]
  const oneWay = /^(voice-widget:update|notifications:(configure|view|read))$/
  for (const channel of closed.filter((name) => !oneWay.test(name)))
    expect(await ask(channel), channel).toEqual(outsiderOutcome(channel))
  // On a reserved channel the sender is refused before the arguments matter, so the outsider's
  // outcome is expected. Elsewhere the wrong arguments get their own sentence.
  for (const [channel, args, sentence] of wrongRequests)
    expect(await ask(channel, args), channel).toBe(
      closed.includes(channel) ? outsiderOutcome(channel) : sentence,
    )

  // The same refusal must hold for a window that loads the genuine bridge: it depends on who asks,
  // not on the preload script.
  const withBridge = await openSideWindow('side', path.resolve('out/bridge/main-window.cjs'))
  const read = (await bridgeOf(withBridge)).evaluate(({ prefs }) =>
    prefs.get().catch(({ message }) => message),
  )
  expect(await read).toBe('无效窗口')
})

test('the policy acts on the pages that come from files', async () => {
  client = await startClient()
  await mainWindow()
  const page = await client.page()
  // The listener is added before the two attempts, an inline script and a request to a foreign
  // host. `push` returns the new length, so the promise resolves at the second violation. If one
  // attempt were let through, the test would run into its time limit.
  const directives = page.evaluate(
    () =>
      new Promise((resolve) => {
        const refused: string[] = []
        addEventListener('securitypolicyviolation', ({ effectiveDirective }) => {
          if (refused.push(effectiveDirective) === 2) resolve(refused)
        })
        const script = document.createElement('script')
        script.textContent = 'window.injected = true'
        document.body.append(script)
        void fetch('https://elsewhere.test/').catch(() => {})
      }),
  )
  expect(await directives).toEqual(['script-src-elem', 'connect-src'])
  expect(await page.evaluate(() => 'injected' in window)).toBe(false)
})
