import { setTimeout as sleep } from 'node:timers/promises'
import type { CDPSession, Page } from 'playwright-core'
import { startClient } from '../../tests/client'
import { teammates } from '../platform'

const FEW_STAYS = 5
const MANY_STAYS = 50
const TITLE = '跑分专用车'
/** Longer than a notice, an animation or a last request after leaving a room takes. */
const SETTLE_SECONDS = 10

interface HeapSnapshot {
  snapshot: { meta: { node_fields: string[]; node_types: [string[]] } }
  nodes: number[]
  strings: string[]
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

/** Runs in the page before its scripts. `pendingTimers` holds every timer that has neither run nor been cleared. */
const COUNT_TIMERS = `{
  const pending = (window.pendingTimers = new Set())
  const { setTimeout, setInterval, clearTimeout } = window
  window.setTimeout = (run, ms, ...args) => {
    const id = setTimeout(() => (pending.delete(id), run(...args)), ms)
    pending.add(id)
    return id
  }
  window.setInterval = (...args) => {
    const id = setInterval(...args)
    pending.add(id)
    return id
  }
  window.clearTimeout = window.clearInterval = (id) => (pending.delete(id), clearTimeout(id))
}`

/** Runs in the page. Measures from the next click until the members are drawn, without the room's requests. */
const TIME_ENTRY = `window.entryTime = new Promise((resolve) => {
  const calls = []
  const network = new PerformanceObserver((list) => calls.push(...list.getEntries()))
  network.observe({ type: 'resource' })
  let clicked
  const onClick = (event) => (performance.mark('clicked'), (clicked = event.timeStamp))
  addEventListener('click', onClick, { once: true, capture: true })

  const screen = new MutationObserver(() => {
    if (!document.querySelector('.member-panel .member')) return
    screen.disconnect()
    const listed = performance.now()
    requestAnimationFrame(() => setTimeout(() => {
      const drawn = performance.mark('drawn').startTime
      performance.clearMarks()
      calls.push(...network.takeRecords())
      network.disconnect()
      const waited = [/\\/rooms\\/\\d+$/, /\\/join$/]
        .map((route) => calls.find(({ name, responseEnd }) => route.test(name) && responseEnd <= listed))
        .reduce((sum, call) => sum + (call?.duration ?? 0), 0)
      resolve(drawn - clicked - waited)
    }))
  })
  screen.observe(document.body, { childList: true, subtree: true })
}); undefined`

/** Enters the room, waits for its network and voice, and leaves again. Returns how long the entry took, in ms. */
async function stay(page: Page): Promise<number> {
  const join = page.getByRole('article', { name: TITLE }).getByRole('link', { name: '加入' })
  await join.waitFor()
  await page.evaluate(TIME_ENTRY)
  await join.click()
  const ms = await page.evaluate<number>('entryTime')
  await page.getByRole('status').getByText('房间网络已建立').waitFor()
  await page.getByText('语音已连接').first().waitFor()

  const exit = { name: '退出房间', exact: true }
  await page.getByRole('button', exit).click()
  await page.getByRole('dialog', exit).getByRole('button', exit).click()
  await page.waitForURL(/#\/lobby$/)
  return ms
}

/** Returns a function that gives the page's processor time for each entry, which other programs hardly change. */
async function watchProcessor(inspector: CDPSession) {
  const marks: Record<string, string>[] = []
  inspector.on('Tracing.dataCollected', ({ value }) => marks.push(...value))
  await inspector.send('Tracing.start', { traceConfig: { includedCategories: ['blink.user_timing'] } })
  return async () => {
    const complete = new Promise((resolve) => inspector.once('Tracing.tracingComplete', resolve))
    await inspector.send('Tracing.end')
    await complete
    const times = (mark: string) => marks.filter(({ name }) => name === mark).map(({ tts }) => Number(tts))
    const clicked = times('clicked')
    return times('drawn').map((drawn, entry) => (drawn - clicked[entry]!) / 1000)
  }
}

/** The size of everything that the page keeps alive, and of the compiled code in it, in MiB. */
async function memory(inspector: CDPSession) {
  let json = ''
  const add = ({ chunk }: { chunk: string }) => (json += chunk)
  inspector.on('HeapProfiler.addHeapSnapshotChunk', add)
  await inspector.send('HeapProfiler.takeHeapSnapshot')
  inspector.off('HeapProfiler.addHeapSnapshotChunk', add)

  const { snapshot, nodes, strings } = JSON.parse(json) as HeapSnapshot
  const { node_fields: fields, node_types: types } = snapshot.meta
  const size = { all: 0, code: 0 }
  for (let at = 0; at < nodes.length; at += fields.length) {
    const field = (name: string) => nodes[at + fields.indexOf(name)]!
    // The browser keeps this record of requests only for the inspector of this bench, so it isn't counted.
    if (strings[field('name')]!.startsWith('blink::NetworkResourcesData')) continue
    size.all += field('self_size') / 2 ** 20
    if (types[0][field('type')] === 'code') size.code += field('self_size') / 2 ** 20
  }
  return size
}

/** Listeners and timers are counted each second, and the lowest count is returned: those that soon end are no leak. */
async function holdings(page: Page, inspector: CDPSession) {
  let [listeners, timers] = [Infinity, Infinity]
  for (let second = 0; second < SETTLE_SECONDS; second++) {
    await sleep(1000)
    await inspector.send('HeapProfiler.collectGarbage')
    listeners = Math.min(listeners, (await inspector.send('Memory.getDOMCounters')).jsEventListeners)
    timers = Math.min(timers, await page.evaluate<number>('pendingTimers.size'))
  }
  return { listeners, timers, ...(await memory(inspector)) }
}

/** Measures how fast a room opens, and what is left in the page after many rooms were entered and left. */
export async function bench(): Promise<string[]> {
  const client = await startClient({ withHelper: true })
  try {
    const { controls } = client.platform
    const [host, ...others] = teammates.slice(0, 4).map(({ userId }) => userId)
    const { id } = controls.teammates.createRoom(host!, { title: TITLE })
    for (const userId of others) controls.teammates.join(id, userId)
    // Without this empty list, the client would ask how the last room was, and the question would cover the lobby.
    controls.next.garble('GET /rooms/pending-ratings', { body: '{"items":[]}' }, Infinity)

    const page = await client.signIn()
    await page.addInitScript(COUNT_TIMERS)
    await page.evaluate(`location.hash = '/lobby'`)
    await page.reload()
    const inspector = await page.context().newCDPSession(page)

    const processorTimes = await watchProcessor(inspector)
    const times: number[] = []
    async function holdingsAfter(stays: number) {
      while (times.length < stays) times.push(await stay(page))
      return holdings(page, inspector)
    }
    const few = await holdingsAfter(FEW_STAYS)
    const many = await holdingsAfter(MANY_STAYS)

    const after = `after ${MANY_STAYS} times in and out of a room`
    return [
      `click on a room to its members, beyond the platform's answers: ${median(times).toFixed(0)} ms, the first time ${times[0]!.toFixed(0)} ms, the best ${Math.min(...times).toFixed(0)} ms`,
      `the page's processor time in that: ${median(await processorTimes()).toFixed(0)} ms`,
      `memory ${after}: ${(many.all - few.all).toFixed(1)} MiB more than the ${few.all.toFixed(1)} MiB after ${FEW_STAYS} times, ${(many.code - few.code).toFixed(1)} MiB of that compiled code`,
      `listeners ${after}: ${many.listeners}, after ${FEW_STAYS} times ${few.listeners}`,
      `timers ${after}: ${many.timers}, after ${FEW_STAYS} times ${few.timers}`,
    ]
  } finally {
    await client.stop()
  }
}
