import { readFileSync } from 'node:fs'
import type { ProcessMetric } from 'electron'
import type { Browser } from './browser'

const types: Record<string, ProcessMetric['type']> = { renderer: 'Tab', GPU: 'GPU', browser: 'Browser' }
let seen: { pid: number; type: ProcessMetric['type']; seconds: number; share: number; at: number }[] = []

/** Stores the browser's figures for the next call of `processMetrics`, which can't wait for the browser's answer. */
async function look(browser: Browser) {
  const { processInfo } = await browser.browser.send('SystemInfo.getProcessInfo')
  const at = performance.now()
  seen = processInfo.map(({ id: pid, type, cpuTime: seconds }) => {
    const before = seen.find((entry) => entry.pid === pid)
    const share = before ? ((seconds - before.seconds) / (at - before.at)) * 100_000 : 0
    return { pid, type: types[type] ?? 'Utility', seconds, share, at }
  })
}

function residentKilobytes(pid: number) {
  try {
    return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0)
  } catch {
    return 0
  }
}

export function processMetrics(browser?: Promise<Browser>): ProcessMetric[] {
  void browser?.then(look).catch(() => {})
  const own = Math.round(process.memoryUsage.rss() / 1024)
  const metric = (
    pid: number,
    type: ProcessMetric['type'],
    kilobytes: number,
    percent: number,
  ): ProcessMetric => ({
    pid,
    type,
    creationTime: 0,
    cpu: { percentCPUUsage: percent, idleWakeupsPerSecond: 0 },
    memory: { workingSetSize: kilobytes, peakWorkingSetSize: kilobytes },
  })
  const pages = seen.filter(({ type }) => type !== 'Browser')
  return [
    metric(process.pid, 'Browser', own, 0),
    ...pages.map(({ pid, type, share }) => metric(pid, type, residentKilobytes(pid), share)),
  ]
}
