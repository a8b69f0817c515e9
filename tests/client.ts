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
  /** Keeps the guided tours, which start by themselves for a new user and cover the page. */
  withTours?: boolean
  /** Starts a helper service on this machine too. Rooms need it for their network. */
  withHelper?: boolean
  /** Another user's client, whose platform this client shares. The platform ends with that other client. */
  beside?: { platform: Platform }
}

export type Client = Awaited<ReturnType<typeof startClient>>

/** Local storage entries that tell the tours that every demo account has seen them. */
const toursSeen = ({ accounts }: Platform) =>
  Object.fromEntries(
    accounts.flatMap(({ userId }) => [
      [`vostrala.room-onboarding.v2.${userId}`, 'completed'],
      [`vostrala.software-onboarding.v1.${userId}`, 'completed'],
    ]),
  )

/**
 * Starts the built client in a new folder, with its own platform. Several clients can run at once. The caller must call
 * `stop`. Clients that a failed test leaves running end with the test's process.
 */
export async function startClient({
  withTours = false,
  withHelper = false,
  beside,
  ...options
}: ClientOptions = {}) {
  const platform = beside?.platform ?? (await startPlatform({ tls: await devCertificate(platformHosts) }))
  // The path must be short, because sockets are created in it and their paths have a maximum length.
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
      // With VOSTRALA_SHOW set, the windows are visible if there is a display.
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

  /** Waits for the window whose address contains this text, by default the main window, and returns its page. */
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
    /** What the operating system shows around the client, and what the user does there. */
    get desktop() {
      return shell.desktop
    },
    get evaluate() {
      return shell.evaluate
    },
    output: () => shell.output(),
    /** The exit code, once the client has ended by itself. */
    ended: () => shell.ended,
    /** Waits for the client's end. If it starts again by itself, returns true, and all methods use the new client. */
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

    /** Starts the same installation again while this client runs. Resolves when the second process has ended. */
    async startAgain(args: string[] = []) {
      const second = await start(args)
      return second.ended
    },
    /** Quits as the user does. Resolves when the client has saved its data and ended. */
    async quit() {
      await leavePages()
      return shell.quit()
    },
    /** Quits as the user does, while a window refuses to close until `meanwhile` is done. */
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
    /** Kills the client immediately, together with its platform, helper and folder. */
    async stop() {
      await leavePages()
      await shell.kill()
      await Promise.all([beside ? null : platform.stop(), helper?.stop()])
      await rm(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}

/** Keeps conversations away from the client: they would overwrite the tray or the chat cache that a test has set. */
export function holdBackChat({ platform: { controls } }: Client) {
  controls.refuseSockets(true)
  controls.next.hang('GET /conversations', Infinity)
}
