import { gunzipSync } from 'node:zlib'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { DAY, MINUTE } from '../world/clock'
import { createLease, demandBackend, TEST_PEER } from './rooms/network'

const KEPT = 50

/** Uploaded reports, and networks on which clients test themselves. */
export function createDiagnostics(world: World, api: Routes) {
  const reports: Record<string, unknown>[] = []

  api.signedIn('POST /me/diagnostic-reports', (call) => {
    let report: Record<string, unknown>
    try {
      report = JSON.parse(gunzipSync(call.bytes).toString('utf8'))
    } catch {
      return refuse(400, 'report_unreadable', '诊断报告无法读取')
    }
    reports.push(report)
    if (reports.length > KEPT) reports.shift()
    return { id: String(report.report_id ?? world.nextId()), expires_at: world.clock.iso(14 * DAY) }
  })

  api.signedIn('POST /me/network-tests', (call, user) => {
    const provider = demandBackend(call)
    const id = call.text('id')
    return {
      id,
      peer_ip: TEST_PEER,
      lease: createLease(world, { provider, network: `test-${id}`, epoch: 1, forced: false }, user),
      expires_at: world.clock.iso(5 * MINUTE),
    }
  })

  api.signedIn('DELETE /me/network-tests/{testID}', () => undefined)

  return { reports }
}
