import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startClient, type Client } from '../../tests/client'
import { teammates } from '../platform'
import { memoryOf, processorTime } from './measure/processes'

const pages = [
  '/events',
  '/clubs',
  '/lobby',
  '/lobby/recent',
  '/growth',
  '/leaderboard',
  '/support',
  '/profile',
]
const PAGE_SECONDS = 2
/** The browser collects what the pages have left behind as soon as the user has been quiet for a while. */
const COLLECT_SECONDS = 30
/** What a page leaves to be done when it has nothing else to do is over by then. */
const SETTLE_SECONDS = 60
/** Whole minutes: some things happen once in each. */
const WATCH_SECONDS = 60

const leaderOf = (client: Client) => client.evaluate(() => process.pid)

/** By the shell's own means: whoever drives the page from outside costs it time and memory. */
const inPage = (client: Client, code: string) =>
  client.evaluate(
    ({ BrowserWindow }, code) => BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(code),
    code,
  )

async function seen(client: Client, text: string) {
  while (!(await inPage(client, `document.body.innerText.includes(${JSON.stringify(text)})`)))
    await sleep(200)
}

/** How much of a core the client takes beyond an empty window, watched side by side. */
async function load(name: string, client: Client, empty: Client) {
  const leaders = await Promise.all([client, empty].map(leaderOf))
  await sleep(SETTLE_SECONDS * 1000)
  const begin = performance.now()
  const before = leaders.map(processorTime)
  await sleep(WATCH_SECONDS * 1000)
  const after = leaders.map(processorTime)
  const ms = performance.now() - begin
  const beyond = (part: 'own' | 'all') => {
    const [ofClient, ofEmpty] = after.map((time, index) => (time[part] - before[index]![part]) / ms)
    return `${((ofClient! - ofEmpty!) * 100).toFixed(1)} %`
  }
  return `${name}: main process and pages ${beyond('own')} of a core above an empty window, with the browser's other processes ${beyond('all')}`
}

/** The tray is on Windows. */
async function signedIn() {
  const client = await startClient({ platform: 'win32', withHelper: true })
  const page = await client.signIn()
  await page.context().browser()!.close()
  return client
}

const openEmpty = (beside: Client) =>
  startClient({ application: path.join(import.meta.dirname, 'empty'), beside })

async function whileIdle() {
  const client = await signedIn()
  const empty = await openEmpty(client)
  try {
    return await load('signed in and idle, window shown', client, empty)
  } finally {
    await empty.stop()
    await client.stop()
  }
}

async function enterFullRoom(client: Client) {
  const { teammates: others } = client.platform.controls
  const [host, ...guests] = teammates.slice(0, 7).map(({ userId }) => userId)
  const { id } = others.createRoom(host!)
  for (const userId of guests) others.join(id, userId)
  await inPage(client, `location.hash = '#/room/${id}'`)
  await seen(client, '房间网络已建立')
  await seen(client, '语音已连接')
}

async function inRoom() {
  const client = await signedIn()
  for (const address of pages) {
    await inPage(client, `location.hash = '#${address}'`)
    await sleep(PAGE_SECONDS * 1000)
  }
  await enterFullRoom(client)
  // Only now: a system that is short of memory takes it from a window that has nothing to do.
  const empty = await openEmpty(client)
  try {
    await sleep(COLLECT_SECONDS * 1000)
    const [used, least] = (await Promise.all([client, empty].map(leaderOf))).map(memoryOf)
    const [window] = await client.desktop.windows()
    await client.desktop.closeWindow(window!.id)
    return [
      `memory after every page and in a room: ${used!.toFixed(0)} MiB, an empty window ${least!.toFixed(0)} MiB: ${(used! / least!).toFixed(2)} times`,
      await load('in the tray, in a room of 8 where nobody speaks', client, empty),
    ]
  } finally {
    await empty.stop()
    await client.stop()
  }
}

/** What the client takes from a game that runs on the same machine. */
export const bench = async (): Promise<string[]> => [await whileIdle(), ...(await inRoom())]
