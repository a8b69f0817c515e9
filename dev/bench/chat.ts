import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { startClient, type Client } from '../../tests/client'
import type { Platform } from '../platform'
import type { Message } from '../platform/world/threads'
import { median } from './measure/median'
import { slowDisk } from './measure/slow-disk'

const PAGE = 50
const HELD = 400
const HISTORY = 10_000
const ROUNDS = 7
const SENTENCE = 'tonight at nine, bring torches and some bread'
/** How many pages in a row are measured for a median. A single time may include a run of the garbage collector. */
const SAMPLE = 9
const SLOW_FSYNC_MS = 200
const LIVELY_SECONDS = 20

/** Fills a conversation with messages. Every page has the same mixture of kinds. */
function fillConversation({ controls: { chat } }: Platform, me: number, peer: number, count: number) {
  const id = chat.direct(me, peer)
  const others: Partial<Message>[] = [
    { kind: 'image', image_id: 'seed-sunset', image: { width: 640, height: 360 } },
    { kind: 'sticker', payload: { pack: 'team', id: 2 } },
    { kind: 'invite', payload: { room_id: 2003, code: 'CHEDU4' } },
    { body: `<@${me}> ${'换乘站的图纸我改了一版，大家有空看看。'.repeat(4)}`, mentions: [me] },
  ]
  for (let filled = 0; filled < count; filled += PAGE) {
    chat.fill(id, 23, me)
    for (const part of others) chat.post(id, { sender_user_id: peer, ...part })
    chat.fill(id, 23, peer)
  }
}

const drawn = (page: Page) =>
  page.evaluate('new Promise((done) => requestAnimationFrame(() => setTimeout(done)))')

/** Measures the processor time of the page's main thread, which other programs on the machine hardly change. */
async function createMeter(page: Page) {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  async function read(metric: string) {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === metric)!.value
  }
  return {
    async ms(work: () => Promise<unknown>) {
      const before = await read('TaskDuration')
      await work()
      return ((await read('TaskDuration')) - before) * 1000
    },
    async memory() {
      // The first garbage collection frees script objects, the second the nodes that these objects have held.
      for (let pass = 0; pass < 2; pass++) await session.send('HeapProfiler.collectGarbage')
      const { usedSize, embedderHeapUsedSize } = await session.send('Runtime.getHeapUsage')
      return { mebibytes: (usedSize + embedderHeapUsedSize) / 2 ** 20, nodes: await read('Nodes') }
    },
  }
}
type Meter = Awaited<ReturnType<typeof createMeter>>

async function open(page: Page, name: string) {
  await page.getByRole('navigation', { name: '社交导航' }).getByRole('button', { name: /^聊天/ }).click()
  await page.locator('.conversation-row', { hasText: name }).click()
  await page.getByPlaceholder(`发送给${name}`).click()
  await page.locator('.stream-skeleton').waitFor({ state: 'detached' })
}

/** Scrolls to the top, and waits until the previous page of messages and its picture are shown. */
async function scrollBack(page: Page) {
  await page.locator('.chat-panel .stream').evaluate(async (stream) => {
    const first = stream.querySelector('[data-key]')
    stream.scrollTop = 0
    while (stream.querySelector('[data-key]') === first || stream.querySelector('.image-message .state'))
      await new Promise((resolve) => setTimeout(resolve, 20))
  })
  await drawn(page)
}

async function keyPresses(page: Page, meter: Meter, full: string, empty: string) {
  async function costIn(name: string) {
    await open(page, name)
    const costs: number[] = []
    for (const key of SENTENCE)
      costs.push(await meter.ms(() => page.keyboard.type(key).then(() => drawn(page))))
    await page.locator('.chat-panel textarea').clear()
    return median(costs)
  }

  await open(page, full)
  for (let held = PAGE; held < HELD; held += PAGE) await scrollBack(page)
  const rounds: [number, number][] = []
  // The two conversations are measured in turns, so that the warm-up affects both.
  for (let round = 0; round < ROUNDS; round++) rounds.push([await costIn(empty), await costIn(full)])
  const rows = await page.locator('.chat-panel [data-key]').count()
  if (rows !== HELD) throw new Error(`the measured conversation shows ${rows} messages`)

  const [without, within] = [median(rounds.map(([ms]) => ms)), median(rounds.map(([, ms]) => ms))]
  return `a key press under ${HELD} messages: ${within.toFixed(2)} ms, under none ${without.toFixed(2)} ms: ${(within / without).toFixed(2)} times`
}

async function scrollingBack(page: Page, meter: Meter, name: string) {
  async function pages(count: number) {
    const costs: number[] = []
    while (costs.length < count) costs.push(await meter.ms(() => scrollBack(page)))
    return costs
  }

  await open(page, name)
  // `open` has loaded the first page. These eight follow, so that the next measured page is the tenth.
  await pages(8)
  const tenth = median(await pages(SAMPLE))
  const early = await meter.memory()
  const last = median((await pages(HISTORY / PAGE - 9 - SAMPLE)).slice(-SAMPLE))
  const late = await meter.memory()
  await page.getByText('第 1 条', { exact: true }).waitFor({ state: 'attached' })

  return [
    `scrolling back through ${HISTORY} messages, the last page: ${last.toFixed(0)} ms, the tenth ${tenth.toFixed(0)} ms: ${(last / tenth).toFixed(2)} times`,
    `the page's memory meanwhile: ${early.mebibytes.toFixed(1)} to ${late.mebibytes.toFixed(1)} MiB, ${early.nodes} to ${late.nodes} nodes`,
  ]
}

/** Measures how long saving blocks the main process, while friends write and the window moves all the time. */
async function whileSaving(client: Client) {
  const { accounts, controls } = client.platform
  const [me, ...friends] = accounts.map(({ userId }) => userId)
  const watch = await slowDisk(client, SLOW_FSYNC_MS)
  for (let step = 0; step < LIVELY_SECONDS * 10; step++) {
    const sender = friends[step % friends.length]!
    controls.chat.post(controls.chat.direct(me!, sender), { sender_user_id: sender, body: `第 ${step} 句` })
    await client.evaluate(({ BrowserWindow }, x) => BrowserWindow.getAllWindows()[0]!.setPosition(x, 0), step)
    await sleep(100)
  }
  const { longestBlock, writes } = await watch()
  return `a lively chat on a disk that takes ${SLOW_FSYNC_MS} ms for each fsync, ${writes} of them in ${LIVELY_SECONDS} s: the main process was blocked for ${longestBlock.toFixed(0)} ms at most`
}

/** Measures what a long conversation costs while the user types or scrolls, and what saving a lively chat costs. */
export async function bench(): Promise<string[]> {
  const client = await startClient()
  try {
    const { platform } = client
    const me = platform.accounts[0]!.userId
    const [full, long, empty] = [platform.accounts[2]!, platform.accounts[3]!, platform.accounts[4]!]
    fillConversation(platform, me, full.userId, HELD)
    fillConversation(platform, me, long.userId, HISTORY)
    platform.controls.chat.direct(me, empty.userId)

    const page = await client.signIn()
    await page.setViewportSize({ width: 1400, height: 820 })
    const meter = await createMeter(page)
    return [
      await keyPresses(page, meter, full.nickname, empty.nickname),
      ...(await scrollingBack(page, meter, long.nickname)),
      await whileSaving(client),
    ]
  } finally {
    await client.stop()
  }
}
