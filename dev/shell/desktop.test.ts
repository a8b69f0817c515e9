import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { launch, type Shell } from './launch'

// A browser may start slowly on a busy machine.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 })

const application = path.join(import.meta.dirname, 'fixture')
const home = mkdtempSync(path.join(os.tmpdir(), 'vostrala-'))
let shell: Shell

beforeAll(async () => {
  shell = await launch({ application, home })
  await shell.evaluate(({ app }) => app.whenReady())
})
afterAll(async () => {
  await shell.kill()
  await rm(home, { recursive: true, force: true, maxRetries: 10 })
})

test('menus, tray, dialogs and notifications are read and used as by a user', async () => {
  const { desktop } = shell
  const chosen = shell.evaluate(async ({ Menu, Tray, Notification, dialog, nativeImage }) => {
    const log: unknown[] = []
    const menu = (name: string) =>
      Menu.buildFromTemplate([
        { label: 'More', submenu: [{ label: 'Inside', click: () => log.push(name) }] },
        { label: 'Off', enabled: false },
      ])
    Menu.setApplicationMenu(menu('application'))
    const tray = new Tray(nativeImage.createEmpty())
    tray.setToolTip('three unread')
    tray.setContextMenu(menu('tray'))
    tray.on('click', () => log.push('tray clicked'))
    await new Promise<void>((resolve) =>
      menu('popup').popup({ callback: () => resolve(void log.push('popup closed')) }),
    )
    const { response } = await dialog.showMessageBox({ message: 'Sure?', buttons: ['Yes', 'No'] })
    const save = await dialog.showSaveDialog({ defaultPath: 'picture.png' })
    const open = await dialog.showOpenDialog({})
    const notification = new Notification({ title: 'New message', body: 'Hi' })
    const clicked = new Promise((resolve) => notification.once('click', resolve))
    notification.show()
    await clicked
    return [...log, response, save.filePath, open.canceled]
  })
  await desktop.chooseMenu('application', 'More', 'Inside')
  await desktop.chooseMenu('tray', 'More', 'Inside')
  await desktop.clickTray()
  expect(await desktop.tray()).toMatchObject({
    toolTip: 'three unread',
    menu: [{ label: 'More' }, { label: 'Off', enabled: false }],
  })
  await desktop.chooseMenu('popup', 'More', 'Inside')
  await expect(desktop.answerDialog('Maybe')).rejects.toThrow('only Yes, No')
  await desktop.answerDialog('No')
  await desktop.answerDialog('/tmp/picture.png')
  await desktop.answerDialog(null)
  await desktop.clickNotification('New message')
  expect(await chosen).toEqual([
    'application',
    'tray',
    'tray clicked',
    'popup closed',
    'popup',
    1,
    '/tmp/picture.png',
    true,
  ])
})

test('windows tell of every change right after it, whoever made it', async () => {
  const { desktop } = shell
  const id = await shell.evaluate(async ({ BrowserWindow }) => {
    const window = new BrowserWindow({
      width: 600,
      height: 400,
      minWidth: 300,
      show: false,
      backgroundColor: '#102030',
    })
    const events: string[] = []
    Object.assign(globalThis, { events })
    const names = [
      'show',
      'focus',
      'blur',
      'hide',
      'maximize',
      'unmaximize',
      'enter-full-screen',
      'leave-full-screen',
      'will-move',
      'move',
      'resize',
    ]
    for (const name of names) window.on(name as 'show', () => events.push(name))
    const painted = new Promise<void>((resolve) => window.once('ready-to-show', resolve))
    await window.loadURL('data:text/html,<body style="margin:0">x')
    await painted
    window.show()
    window.maximize()
    return window.id
  })
  await desktop.setDisplays([
    { bounds: { x: 0, y: 0, width: 1000, height: 800 }, workArea: { x: 0, y: 30, width: 1000, height: 770 } },
  ])
  expect((await desktop.windows())[0]).toMatchObject({
    isVisible: true,
    isFocused: true,
    bounds: { x: 0, y: 30, width: 1000, height: 770 },
  })
  await shell.evaluate(({ BrowserWindow }, window) => BrowserWindow.fromId(window)!.unmaximize(), id)
  await desktop.resizeWindow(id, { width: 100 })
  await desktop.dragWindow(id, { x: 5, y: 6 })
  const facts = await shell.evaluate(async ({ BrowserWindow }, windowId) => {
    const window = BrowserWindow.fromId(windowId)!
    const size: unknown = await window.webContents.executeJavaScript(`new Promise((done) => {
      const look = () => (innerWidth === 300 ? done([innerWidth, innerHeight]) : setTimeout(look, 10))
      look()
    })`)
    window.destroy()
    let use = ''
    try {
      window.webContents.send('late')
    } catch (error) {
      use = String(error)
    }
    return { size, use, events: (globalThis as unknown as { events: string[] }).events }
  }, id)
  expect(facts.use).toBe('TypeError: Object has been destroyed')
  expect(facts.size).toEqual([300, 400])
  expect(facts.events.join(' ')).toBe(
    'show focus maximize resize move unmaximize resize move resize will-move move',
  )
})

test('keys reach the main process first, then the page, then the application menu', async () => {
  await shell.evaluate(
    async ({ BrowserWindow, Menu }, file) => {
      const keys: string[] = []
      Object.assign(globalThis, { keys })
      const item = { label: 'Run', accelerator: 'CmdOrCtrl+Shift+M', click: () => keys.push('menu') }
      Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: 'Keys', submenu: [item] }]))
      const window = new BrowserWindow()
      window.webContents.on('before-input-event', (event, { type, code, control }) => {
        if (type !== 'keyDown' || !control || !code.startsWith('Key')) return
        keys.push(code)
        if (code === 'KeyI') event.preventDefault()
      })
      window.webContents.on('context-menu', (_event, { isEditable, selectionText, editFlags }) =>
        keys.push(`${isEditable} ${selectionText} ${editFlags.canCut} ${editFlags.canPaste}`),
      )
      await window.loadFile(file)
    },
    path.join(application, 'page.html'),
  )
  const browser = await chromium.connectOverCDP(await shell.desktop.debugAddress())
  const page = browser
    .contexts()[0]!
    .pages()
    .find((shown) => shown.url().endsWith('page.html'))!
  await page.evaluate(() => {
    Object.assign(window, { pressed: [] as string[] })
    addEventListener('keydown', ({ code }) => (window as unknown as { pressed: string[] }).pressed.push(code))
  })
  await page.fill('input', 'word')
  await page.press('input', 'Control+i')
  await page.press('input', 'Control+Shift+M')
  await page.dblclick('input')
  await page.click('input', { button: 'right' })
  await expect
    .poll(() => shell.evaluate(() => (globalThis as unknown as { keys: string[] }).keys))
    .toEqual(['KeyI', 'KeyM', 'menu', 'true word true true'])
  await expect.poll(() => page.evaluate(`pressed.filter((code) => code.startsWith('Key'))`)).toEqual(['KeyM'])
  await browser.close()
})

test('what the stand-in lacks fails by its name', async () => {
  const failures = await shell.evaluate((electron) => {
    const message = (use: () => unknown) => {
      try {
        return String(use())
      } catch (error) {
        return (error as Error).message
      }
    }
    const window = new electron.BrowserWindow()
    const all = [
      () => window.setVibrancy(null),
      () => window.webContents.print(),
      () => electron.app.setBadgeCount(1),
      () => electron.Menu.setHighlightColors(null),
    ]
    const messages = all.map(message)
    window.destroy()
    return messages
  })
  expect(failures.map((text) => /has no (\S+):/.exec(text)?.[1])).toEqual([
    'BrowserWindow.setVibrancy',
    'webContents.print',
    'app.setBadgeCount',
    'Menu.setHighlightColors',
  ])
})
