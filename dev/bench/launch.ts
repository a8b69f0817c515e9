import { readFileSync } from 'node:fs'
import path from 'node:path'
import { gzipSync } from 'node:zlib'
import { root } from '../../scripts/root'
import { startClient, type Client } from '../../tests/client'
import { median } from './measure/median'
import { processorTime } from './measure/processes'

const ROUNDS = 11
const emptyWindow = path.join(import.meta.dirname, 'empty')

interface Start {
  ms: number
  /** The processor time of all processes of the client, which other programs on the machine hardly change. */
  processorMs: number
}

/** Measures a launch, from the start of the process until its window shows an element that matches `selector`. */
async function time(start: () => Promise<Client>, selector: string): Promise<Start> {
  const begin = performance.now()
  const client = await start()
  const leader = await client.evaluate(async ({ BrowserWindow }, selector) => {
    const isShown = () =>
      BrowserWindow.getAllWindows()[0]?.webContents.executeJavaScript(
        `document.querySelector(${JSON.stringify(selector)}) !== null`,
      )
    // `executeJavaScript` fails while the page is being replaced. The element then counts as not shown yet.
    while (!(await isShown()?.catch(() => false))) await new Promise((resolve) => setTimeout(resolve, 5))
    return process.pid
  }, selector)
  return { ms: performance.now() - begin, processorMs: processorTime(leader).all }
}

async function timeFirstStart(beside: Client, application?: string): Promise<Start> {
  let client: Client | undefined
  try {
    return await time(async () => (client = await startClient({ application, beside })), 'input')
  } finally {
    await client?.stop()
  }
}

async function timeNextStart(client: Client, selector: string): Promise<Start> {
  await client.quit()
  return time(async () => (await client.restart(), client), selector)
}

function compare(name: string, rounds: { client: Start; empty: Start }[]) {
  const figures = (pick: (start: Start) => number) => {
    const client = median(rounds.map((round) => pick(round.client)))
    const empty = median(rounds.map((round) => pick(round.empty)))
    return `${client.toFixed(0)} ms, an empty window ${empty.toFixed(0)} ms: ${(client / empty).toFixed(2)} times`
  }
  return `${name}: ${figures(({ ms }) => ms)}; processor time ${figures(({ processorMs }) => processorMs)}`
}

/** The compressed size of all scripts that must be loaded before the main window's page can run, in KB. */
function firstScript() {
  const pages = path.join(root, 'out/renderer')
  const scripts = readFileSync(path.join(pages, 'index.html'), 'utf8').match(/assets\/[^"]+\.js/g)!
  const sizes = scripts.map((script) => gzipSync(readFileSync(path.join(pages, script))).length)
  return sizes.reduce((sum, size) => sum + size, 0) / 1000
}

/** Compares the client's start with that of an empty window in the same shell. */
export async function bench(): Promise<string[]> {
  const client = await startClient()
  const empty = await startClient({ application: emptyWindow, beside: client })
  const first: { client: Start; empty: Start }[] = []
  const signedIn: { client: Start; empty: Start }[] = []
  try {
    await client.signIn()
    // The starts take turns, so that other programs slow all of them down alike. The first round is only a warm-up.
    for (let round = 0; round <= ROUNDS; round++) {
      first.push({
        client: await timeFirstStart(client),
        empty: await timeFirstStart(client, emptyWindow),
      })
      signedIn.push({
        client: await timeNextStart(client, '.event-detail h1'),
        empty: await timeNextStart(empty, 'input'),
      })
    }
  } finally {
    await empty.stop()
    await client.stop()
  }
  return [
    compare('launch to the sign-in form', first.slice(1)),
    compare('launch, signed in, to the events page with its content', signedIn.slice(1)),
    `first script, compressed: ${firstScript().toFixed(0)} KB`,
  ]
}
