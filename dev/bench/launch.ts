import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { root } from '../../scripts/root'
import { platformHosts, startPlatform } from '../platform'
import { devCertificate } from '../shell/certificate'
import { launch } from '../shell/launch'
import { median } from './measure/median'

const ROUNDS = 11
const SETTLE_MS = 1000

interface Measure {
  ms: number
  mebibytes: number
}

/** Of a process and all below it. Linux tells what each adds to shared pages; elsewhere they count in full. */
function memoryOf(leader: number) {
  const list = execFileSync('ps', ['-eo', 'pid=,ppid=,rss='], { encoding: 'utf8' }).trim().split('\n')
  const processes = list.map((line) => line.trim().split(/\s+/).map(Number) as [number, number, number])
  const tree = new Set([leader])
  for (const [pid, parent] of processes) if (tree.has(parent)) tree.add(pid)
  const kibibytes = processes
    .filter(([pid]) => tree.has(pid))
    .map(([pid, , resident]) => {
      try {
        return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))![1])
      } catch {
        return resident
      }
    })
  return kibibytes.reduce((sum, value) => sum + value, 0) / 1024
}

/** From the start of the process until its window has something to type into: the client's sign-in form. */
async function start(application: string, hosts: Record<string, number>): Promise<Measure> {
  const home = await mkdtemp(path.join(os.tmpdir(), 'vostrala-'))
  const begin = performance.now()
  const shell = await launch({
    application,
    userData: path.join(home, 'data'),
    home,
    hosts,
    headless: true,
  })
  try {
    await shell.evaluate(async ({ BrowserWindow }) => {
      const isUsable = () =>
        BrowserWindow.getAllWindows()[0]?.webContents.executeJavaScript(
          `document.querySelector('input') !== null`,
        )
      // A page that is just being replaced can't answer.
      while (!(await isUsable()?.catch(() => false))) await new Promise((resolve) => setTimeout(resolve, 5))
    })
    const ms = performance.now() - begin
    await new Promise((resolve) => setTimeout(resolve, SETTLE_MS))
    return { ms, mebibytes: memoryOf(shell.process.pid!) }
  } finally {
    await shell.kill()
    await rm(home, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** What the client takes beyond an empty window in the same shell. */
export async function bench(): Promise<string[]> {
  const platform = await startPlatform({ tls: await devCertificate(platformHosts) })
  const hosts = Object.fromEntries(platformHosts.map((host) => [host, platform.port]))
  const rounds: { client: Measure; empty: Measure }[] = []
  // In turns, so that whatever else the machine does falls on both; the first round only warms up.
  for (let round = 0; round <= ROUNDS; round++) {
    rounds.push({
      client: await start(root, hosts),
      empty: await start(path.join(import.meta.dirname, 'empty'), hosts),
    })
  }
  await platform.stop()

  const compare = (name: string, unit: string, pick: (measure: Measure) => number) => {
    const client = median(rounds.slice(1).map((round) => pick(round.client)))
    const empty = median(rounds.slice(1).map((round) => pick(round.empty)))
    return `${name}: ${client.toFixed(0)} ${unit}, an empty window ${empty.toFixed(0)} ${unit}: ${(client / empty).toFixed(2)} times`
  }
  return [
    compare('launch to first usable page', 'ms', ({ ms }) => ms),
    compare('memory after launch', 'MiB', ({ mebibytes }) => mebibytes),
  ]
}
