import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { createDay } from './diagnostics/day'
import { watchMachine } from './diagnostics/machine'
import { reportTrouble } from './diagnostics/reports'

const HOURS = 24
/** After this time, the history has reached its full size. */
const SETTLED_HOURS = 3

setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc') as () => void

function heapKiB() {
  collectGarbage()
  return process.memoryUsage().heapUsed / 1024
}

/** Measures what the diagnostics cost the machine during a day in a room. */
export async function bench(): Promise<string[]> {
  const day = createDay()
  const services = [watchMachine(day), reportTrouble(day)]
  for (let hour = 0; hour < SETTLED_HOURS; hour++) await day.passHour()
  const before = heapKiB()
  const { user, system } = process.cpuUsage()
  for (let hour = SETTLED_HOURS; hour < HOURS; hour++) await day.passHour()
  const used = process.cpuUsage({ user, system })
  const growth = heapKiB() - before
  const lines = services.flatMap((service) => service.lines())
  for (const service of services) service.stop()
  const hours = HOURS - SETTLED_HOURS
  return [
    ...lines,
    `memory after ${hours} more hours: ${growth >= 0 ? '+' : ''}${growth.toFixed(0)} KiB`,
    `processor time, the simulated machine's included: ${((used.user + used.system) / 1000 / hours).toFixed(0)} ms an hour`,
  ].map((line) => `diagnostics, a day in a room; ${line}`)
}
