import { randomUUID } from 'node:crypto'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { enter } from './client'
import { startPlatform, type Platform } from './index'

let platform: Platform
let post: (bytes: Buffer, type?: string) => Promise<[status: number, id: unknown]>
let printed = ''

beforeAll(async () => {
  platform = await startPlatform({ log: (line) => (printed += `${line}\n`) })
  const { token, onlineId } = await enter(platform, platform.accounts[0]!)
  post = async (bytes, type = 'application/gzip') => {
    const response = await fetch(`http://127.0.0.1:${platform.port}/api/v1/me/diagnostic-reports`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}`, 'X-Client-Online': onlineId, 'Content-Type': type },
      body: new Uint8Array(bytes),
    })
    return [response.status, (await response.json()).id]
  }
})
afterAll(() => platform.stop())

const report = (changes: object = {}) => ({
  schema_version: 1,
  report_id: randomUUID(),
  captured_at: new Date().toISOString(),
  description: '连不上',
  host: {},
  network_history: {},
  components: [],
  helper: null,
  warnings: [],
  ...changes,
})
const pack = (value: unknown) => gzipSync(JSON.stringify(value))

test('a report is kept once, however often it is sent', async () => {
  const { diagnosticReports, answerDiagnosticReports } = platform.controls
  const sent = report()
  const bytes = pack(sent)
  answerDiagnosticReports('not-yet', 'wrong-id')
  expect(await post(bytes)).toEqual([202, undefined])
  expect(await post(bytes)).toEqual([200, expect.not.stringMatching(sent.report_id)])
  expect(diagnosticReports).toEqual([])
  expect(await post(bytes)).toEqual([200, sent.report_id])
  expect(await post(bytes)).toEqual([200, sent.report_id])
  expect(diagnosticReports).toEqual([sent])
  const [address] = /http\S+/.exec(printed)!
  expect(await (await fetch(address)).json()).toEqual(sent)
  expect((await post(pack({ ...sent, warnings: ['more'] })))[0]).toBe(409)
})

test.each([
  ['no gzip', () => Buffer.from('{}'), 400],
  ['half of one', () => pack(report()).subarray(0, 40), 400],
  ['no report', () => pack([]), 400],
  ['no description', () => pack(report({ description: ' ' })), 400],
  ['too much text', () => pack(report({ helper: 'x'.repeat(6_291_456) })), 413],
  ['too many bytes', () => Buffer.alloc(2_097_153), 413],
])('%s is refused', async (_case, bytes, status) => {
  expect((await post(bytes()))[0]).toBe(status)
})
