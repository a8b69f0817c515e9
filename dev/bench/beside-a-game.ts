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
/** After this time without input, the browser has collected the garbage of the pages that were left. */
const COLLECT_SECONDS = 30
/** After this time, a page has finished the work that it puts off until it is idle. */
const SETTLE_SECONDS = 60
/** Must be whole minutes, because some things happen once a minute. */
const WATCH_SECONDS = 60

const leaderOf = (client: Client) => client.evaluate(() => process.pid)

/** Runs code in the page through the shell. An attached test driver would cost the page time and memory. */
const inPage = (client: Client, code: string) =>
  client.evaluate(
    ({ BrowserWindow }, code) => BrowserWindow.getAllWindows()[0]!.webContents.executeJavaScript(code),
    code,
  )

async function seen(client: Client, text: string) {
  while (!(await inPage(client, `document.body.innerText.includes(${JSON.stringify(text)})`)))
    await sleep(200)
}

/** Measures how much more of a processor core the client takes than an empty window at the same time. */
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

/** Starts the client as on Windows, because it has no tray on Linux. */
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
  // The system may take memory from a window that is idle for long, so the empty window is opened only now.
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

/** Measures the processor time and the memory that the client takes from a game on the same machine. */
export const bench = async (): Promise<string[]> => [await whileIdle(), ...(await inRoom())]
