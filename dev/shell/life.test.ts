import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { launch, type LaunchOptions, type Shell } from './launch'

// A browser may start slowly on a busy machine.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 })

const application = path.join(import.meta.dirname, 'fixture')
let home: string
let running: Shell[] = []

beforeEach(() => {
  home = mkdtempSync(path.join(os.tmpdir(), 'vostrala-'))
})
afterEach(async () => {
  await Promise.all(running.splice(0).map((shell) => shell.kill()))
  await rm(home, { recursive: true, force: true, maxRetries: 10 })
})

async function start(options?: LaunchOptions) {
  const shell = await launch({ application, home, ...options })
  running.push(shell)
  return shell
}

test('quitting asks the application and its windows in order, and either may refuse', async () => {
  const shell = await start()
  await shell.evaluate(async ({ app, BrowserWindow }) => {
    await app.whenReady()
    const note = (name: string, refusals: number) => (event: { preventDefault(): void }) => {
      console.log('asked', name)
      if (refusals-- > 0) event.preventDefault()
    }
    app.on('before-quit', note('before-quit', 0))
    app.on('will-quit', note('will-quit', 1))
    app.on('quit', () => console.log('asked', 'quit'))
    const window = new BrowserWindow()
    window.on('close', note('close', 1))
    window.on('closed', () => console.log('asked', 'closed'))
    await window.loadURL('data:text/html,x')
  })
  await shell.desktop.quit()
  expect((await shell.desktop.windows()).length).toBe(1)
  await shell.desktop.quit()
  await expect.poll(() => shell.desktop.windows()).toEqual([])
  expect(await shell.quit()).toBe(0)
  expect(
    shell
      .output()
      .match(/(?<=asked ).*/g)
      ?.join(' '),
  ).toBe('before-quit close before-quit close closed will-quit before-quit will-quit quit')
})

test("a second start hands its arguments to the first, and a client that was killed stands in nobody's way", async () => {
  const first = await start()
  await first.evaluate(({ app }) => app.whenReady())
  const second = await start({ args: ['vostrala://open', '--flag'] })
  expect(await second.ended).toBe(0)
  const starts = () => first.evaluate(() => (globalThis as unknown as { starts: unknown[] }).starts)
  await expect.poll(starts).toEqual([{ args: ['vostrala://open', '--flag'], data: { from: 'fixture' } }])

  await first.kill()
  const third = await start()
  expect(await third.evaluate(({ app }) => app.whenReady().then(() => app.hasSingleInstanceLock()))).toBe(
    true,
  )
})

test('an application that asks for it is started again once it has ended, and gets the lock', async () => {
  const first = await start()
  await first.evaluate(({ app }) => app.relaunch({ args: [...process.argv.slice(1), '--again'] }))
  await first.quit()
  const second = (await first.successor)!
  expect(
    await second.evaluate(({ app }) =>
      app.whenReady().then(() => [process.argv.at(-1), app.hasSingleInstanceLock()]),
    ),
  ).toEqual(['--again', true])
  await first.kill()
  expect(await second.successor).toBeNull()
})

test('a debugger attaches to the main process, and keeps nobody from quitting', async () => {
  const shell = await start({ inspectPort: 0 })
  const address = () => /ws:\S+/.exec(shell.output())?.[0]
  await vi.waitFor(() => expect(address()).toBeDefined())
  const socket = new WebSocket(address()!)
  onTestFinished(() => socket.terminate())
  await once(socket, 'open')
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression: 'process.type' } }))
  const [reply] = await once(socket, 'message')
  expect(JSON.parse(String(reply))).toMatchObject({ result: { result: { value: 'browser' } } })
  expect(await shell.quit()).toBe(0)
})

test('a restart with the same folder finds local storage and opens what the keychain sealed', async () => {
  const sealAndStore = async (
    { app, BrowserWindow, safeStorage }: typeof Electron.CrossProcessExports,
    file: string,
  ) => {
    const early = safeStorage.isEncryptionAvailable()
    await app.whenReady()
    const window = new BrowserWindow()
    await window.loadFile(file)
    await window.webContents.executeJavaScript(`localStorage.name = '小林'`)
    return {
      early,
      sealed: safeStorage.encryptString('秘密').toString('base64'),
      folder: app.getPath('userData'),
    }
  }
  const file = path.join(application, 'page.html')
  const first = await start()
  const { sealed, folder } = await first.evaluate(sealAndStore, file)
  const places: Record<string, string> = { win32: 'AppData', darwin: 'Library/Application Support' }
  expect(folder).toBe(path.join(home, places[process.platform] ?? '.config', 'fixture'))
  await first.quit()

  const second = await start()
  const open = async (
    { app, BrowserWindow, safeStorage }: typeof Electron.CrossProcessExports,
    arg: { sealed: string; file: string },
  ) => {
    await app.whenReady()
    const window = new BrowserWindow()
    await window.loadFile(arg.file)
    const name: unknown = await window.webContents.executeJavaScript('localStorage.name')
    return [name, safeStorage.decryptString(Buffer.from(arg.sealed, 'base64'))]
  }
  expect(await second.evaluate(open, { sealed, file })).toEqual(['小林', '秘密'])
  await second.desktop.setKeychain(false)
  expect(await second.evaluate(({ safeStorage }) => safeStorage.isEncryptionAvailable())).toBe(false)
})

test('nothing outlives the launcher, nor the browser its client', async () => {
  const [left, killed] = await Promise.all([start(), start({ home: path.join(home, 'other') })])
  const addresses = await Promise.all([left.desktop.debugAddress(), killed.desktop.debugAddress()])
  left.process.disconnect()
  killed.process.kill('SIGKILL')
  await Promise.all([left.ended, killed.ended])
  for (const address of addresses) await vi.waitFor(() => expect(fetch(address)).rejects.toThrow(), 15_000)
})
