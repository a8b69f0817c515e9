import { createHash, randomUUID } from 'node:crypto'
import { gunzipSync } from 'node:zlib'
import { Reply, type Call } from '../http/call'
import { Refusal, refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { DAY, MINUTE } from '../world/clock'
import { createLease, TEST_PEER } from './rooms/network'

const KEPT = 50
const MAX_BYTES = 2_097_152
const MAX_JSON_BYTES = 6_291_456
/** How long the network of a test exists if the client doesn't end the test. */
const LIFE = 5 * MINUTE
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

type Report = Record<string, unknown> & { report_id: string }

const demand = (isMet: boolean): void => {
  if (!isMet) refuse(400, 'report_unreadable', '诊断报告无法读取')
}

function unpack(bytes: Buffer): Buffer {
  try {
    return gunzipSync(bytes, { maxOutputLength: MAX_JSON_BYTES })
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE'
      ? refuse(413, 'too_large', '诊断报告过大')
      : refuse(400, 'report_unreadable', '诊断报告无法读取')
  }
}

function readReport(call: Call): Report {
  if (call.bytes.length > MAX_BYTES) refuse(413, 'too_large', '诊断报告过大')
  demand(call.header('content-type') === 'application/gzip')
  let report: Record<string, unknown> = {}
  try {
    report = Object(JSON.parse(unpack(call.bytes).toString('utf8')))
  } catch (error) {
    if (error instanceof Refusal) throw error
  }
  const { schema_version: version, report_id: id, captured_at: at, description } = report
  demand(version === 1 && typeof id === 'string' && UUID.test(id) && !Number.isNaN(Date.parse(String(at))))
  demand(typeof description === 'string' && description.trim() !== '' && description.length <= 2000)
  demand(report.host instanceof Object && report.network_history instanceof Object && 'helper' in report)
  demand(Array.isArray(report.components) && Array.isArray(report.warnings))
  return report as Report
}

export type Diagnostics = ReturnType<typeof createDiagnostics>

/** Receives diagnostic reports, and provides the networks for the clients' network tests. */
export function createDiagnostics(world: World, api: Routes, site: Routes, localOrigin: () => string) {
  const reports: Report[] = []
  const digests = new Map<string, string>()
  const answers: ('not-yet' | 'wrong-id')[] = []
  /** The user and the end time of each network test, by the test's id. They are kept, so that no id is used twice. */
  const tests = new Map<string, { userId: number; endsAt: number }>()
  const isStanding = ({ endsAt }: { endsAt: number }) => endsAt > world.clock.now()

  api.signedIn('POST /me/diagnostic-reports', (call) => {
    const report = readReport(call)
    const { report_id: id } = report
    const receipt = { id, expires_at: world.clock.iso(14 * DAY) }
    const answer = answers.shift()
    if (answer === 'not-yet') return new Reply(202, { 'Content-Type': 'application/json' }, '{}')
    if (answer === 'wrong-id') return { ...receipt, id: randomUUID() }

    // A client that missed the answer sends the same bytes again. Other bytes with a known id are an error.
    const digest = createHash('sha256').update(call.bytes).digest('hex')
    const known = digests.get(id)
    if (known === digest) return receipt
    if (known) refuse(409, 'diagnostic_report_exists', '诊断报告编号已被使用')
    digests.set(id, digest)
    reports.push(report)
    if (reports.length > KEPT) reports.shift()
    world.log(`to read the diagnostic report, open ${localOrigin()}/diagnostic-reports/${id}`)
    return receipt
  })

  site.open('GET /diagnostic-reports/{id}', (call) => {
    const report = reports.find(({ report_id }) => report_id === call.param('id'))
    return report ?? refuse(404, 'not_found', '没有这份诊断报告')
  })

  api.signedIn('POST /me/network-tests', (call, user) => {
    if (!call.header('x-overlay-backends').split(',').includes('zivevu'))
      refuse(400, 'network_test_client_unsupported', '客户端不支持联网测试，请更新客户端')
    const id = call.text('id')
    if (!UUID.test(id)) refuse(400, 'invalid_argument', '测试编号无效')
    if (tests.has(id)) refuse(409, 'network_test_id_reused', '测试编号已被使用')
    if ([...tests.values()].some((test) => test.userId === user.id && isStanding(test)))
      refuse(409, 'network_test_already_active', '已有联网测试正在进行')
    tests.set(id, { userId: user.id, endsAt: world.clock.now() + LIFE })
    return {
      id,
      peer_ip: TEST_PEER,
      lease: createLease(world, { provider: 'zivevu', network: `test-${id}`, epoch: 1, forced: false }, user),
      expires_at: world.clock.iso(LIFE),
    }
  })

  api.signedIn('DELETE /me/network-tests/{testID}', (call, user) => {
    const id = call.param('testID')
    const test = tests.get(id)
    // The end of a test may arrive before its start. Its id then counts as used, so that no network is created.
    if (!test) tests.set(id, { userId: user.id, endsAt: 0 })
    if (test?.userId !== user.id || !isStanding(test)) return refuse(404, 'not_found', '联网测试不存在')
    test.endsAt = 0
  })

  return {
    reports,
    /** The next uploads aren't stored. They are answered with 202, or with the id of another report. */
    answerNext: (...next: typeof answers) => void answers.push(...next),
  }
}
