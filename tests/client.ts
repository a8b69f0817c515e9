import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { chromium, type Browser, type Page } from 'playwright-core'
import { startHelper, type DevHelper } from '../dev/helper'
import { platformHosts, startPlatform, type DemoAccount, type Platform } from '../dev/platform'
import { devCertificate } from '../dev/shell/certificate'
import { launch, type LaunchOptions, type Shell } from '../dev/shell/launch'

export interface ClientOptions extends Pick<
  LaunchOptions,
  'application' | 'args' | 'env' | 'platform' | 'installedResources' | 'microphone'
> {
  /** Guided tours start by themselves for a new user and cover the page. */
  withTours?: boolean
  /** A helper service on this machine, for rooms and their network. */
  withHelper?: boolean
  /** Another user's machine: this client uses that one's platform, which ends with that one. */
  beside?: { platform: Platform }
}

export type Client = Awaited<ReturnType<typeof startClient>>

/** The keys under which the tours remember whom they have met. */
const toursSeen = ({ accounts }: Platform) =>
  Object.fromEntries(
    accounts.flatMap(({ userId }) => [
      [`vostrala.room-onboarding.v2.${userId}`, 'completed'],
      [`vostrala.software-onboarding.v1.${userId}`, 'completed'],
    ]),
  )

/**
 * The built client with a platform of its own, in a new folder. Several can run at once. Whoever starts one stops
 * it; what a failed test leaves running ends with the test's process.
 */
export async function startClient({
  withTours = false,
  withHelper = false,
  beside,
  ...options
}: ClientOptions = {}) {
  const platform = beside?.platform ?? (await startPlatform({ tls: await devCertificate(platformHosts) }))
  // Short, because sockets lie in it.
  const folder = await mkdtemp(path.join(os.tmpdir(), 'vostrala-'))
  const helper: DevHelper | null = withHelper ? await startHelper({ peers: platform.networkPeers }) : null

  const start = (args = options.args ?? []) =>
    launch({
      application: options.application,
      args,
      userData: path.join(folder, 'data'),
      env: { ...helper?.env, ...options.env },
      platform: options.platform,
      installedResources: options.installedResources,
      microphone: options.microphone,
      home: folder,
      // To look on: the windows show where there is a display.
      headless: process.env.VOSTRALA_SHOW ? undefined : true,
      hosts: Object.fromEntries(platformHosts.map((host) => [host, platform.port])),
      localStorage: withTours ? {} : toursSeen(platform),
    })
  let shell: Shell = await start()
  let browser: Promise<Browser> | undefined

  async function leavePages() {
    await (await browser?.catch(() => undefined))?.close()
    browser = undefined
  }

  /** The window whose address holds this text, as soon as there is one; the main window when nothing is said. */
  async function page(address = '/renderer/index.html'): Promise<Page> {
    browser ??= shell.desktop.debugAddress().then((endpoint) => chromium.connectOverCDP(endpoint))
    const connected = await browser
    for (const end = Date.now() + 30_000; Date.now() < end; await setTimeout(10)) {
      const pages = connected.contexts().flatMap((context) => context.pages())
      const found = pages.find((shown) => shown.url().includes(address))
      if (found) return found
    }
    throw new Error(`No window shows ${address}\n${shell.output()}`)
  }

  return {
    platform,
    helper,
    folder,
    /** What the system around the client shows, and what its user does there. */
    get desktop() {
      return shell.desktop
    },
    get evaluate() {
      return shell.evaluate
    },
    output: () => shell.output(),
    /** The exit code, once the client has ended by itself. */
    ended: () => shell.ended,
    /** Waits for its end, and says whether it starts again by itself; everything here then means the new client. */
    async comesBack() {
      const successor = await shell.successor
      await leavePages()
      if (successor) shell = successor
      return successor !== null
    },

    page,

    /** Signs in by password, as a user does, and gives the main window's page. */
    async signIn({ name, password }: DemoAccount = platform.accounts[0]!): Promise<Page> {
      const main = await page()
      await main.getByRole('tab', { name: '密码' }).click()
      await main.getByLabel('账号').fill(name)
      await main.getByLabel('密码').fill(password)
      await main.getByRole('checkbox').check()
      await main.keyboard.press('Enter')
      await main.getByRole('navigation', { name: '主导航' }).waitFor()
      return main
    },

    /** The same installation started once more while this one runs; resolves when the second process is gone. */
    async startAgain(args: string[] = []) {
      const second = await start(args)
      return second.ended
    },
    /** The user quits; the client saves and is gone. */
    async quit() {
      await leavePages()
      return shell.quit()
    },
    /** The user quits, and a window that refuses to close holds the end back until `meanwhile` is through. */
    async quitSlowly(meanwhile: () => unknown) {
      await shell.evaluate(({ BrowserWindow }) => {
        BrowserWindow.getAllWindows()[0]!.on('close', (event) => event.preventDefault())
      })
      await shell.desktop.quit()
      await meanwhile()
      await shell.evaluate(({ BrowserWindow }) => {
        BrowserWindow.getAllWindows()[0]!.removeAllListeners('close')
      })
      await leavePages()
      return shell.quit()
    },
    /** Quits and starts again from the same folder. */
    async restart(args?: string[]) {
      await leavePages()
      await shell.quit()
      shell = await start(args)
    },
    /** At once, with everything that belongs to it. */
    async stop() {
      await leavePages()
      await shell.kill()
      await Promise.all([beside ? null : platform.stop(), helper?.stop()])
      await rm(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}

/** For tests that set the tray or the chat's cache themselves: conversations that arrived would overwrite both. */
export function holdBackChat({ platform: { controls } }: Client) {
  controls.refuseSockets(true)
  controls.next.hang('GET /conversations', Infinity)
}
