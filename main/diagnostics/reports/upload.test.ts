import { randomBytes } from 'node:crypto'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { gunzipSync } from 'node:zlib'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { createCommandTraces } from '../../helper/evidence/command-trace'
import { createHelperLifecycle } from '../../helper/lifecycle'
import { createOptionalProbes } from '../../system/optional-probes'
import type { DiagnosticContext } from '../context'
import { uploadDiagnosticReport } from './upload'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'vostrala-upload-'))
  await writeFile(path.join(folder, 'vostrala-helper.exe'), 'program')
  await writeFile(path.join(folder, 'helper.log'), 'joined with saved-token, password=hunter2\n')
})
afterAll(() => rm(folder, { recursive: true }))
afterEach(() => void vi.useRealTimers())

const history = { events: [], samples: [], active_step: null, scope: 'current_application_run' }

/** Simulates a Windows client. Each program prints the first argument with which it was started. */
function setUp(changes: object = {}, reply = () => Response.json({ id: 'r-1', expires_at: 'later' })) {
  const now = { session: { id: 'online', token: 'session-token' } as { id: string; token: string } | null }
  const run = vi.fn(async (_file: string, args: string[]) => ({
    error: null,
    stdout: JSON.stringify({ status: 'present', asked: args[0] }),
    stderr: '',
  }))
  const fetch = vi.fn(async (_url: string, { redirect }: RequestInit) => {
    if (redirect !== 'error') throw new Error('a redirect would take all of it along')
    return reply()
  })
  const context = {
    version: '1.2.0',
    resourceDir: folder,
    clientResourceDir: folder,
    appArchive: path.join(folder, 'app.asar'),
    session: () => now.session,
    secrets: () => ['saved-token'],
    helper: async () => ({
      status: 'present',
      warnings: ['netcore:flush_failed', 'helper:log_limit_reached', 'helper_crash:logs_unavailable', 'odd'],
      components: [{ name: 'helper', version: '1.1.0' }],
      host: { connected: true, core_lifecycle: [{ rpc_port: 15_888 }] },
    }),
    relayEndpoints: () => [],
    networkHistory: () => history,
    persistentHistory: async () => ({ status: 'present', incidents: [{ id: 'i', room_id: '7' }] }),
    environment: async () => ({ captured_at: 'now' }),
    apiOrigin: 'https://api',
    platform: 'win32',
    run,
    fetch,
    helperService: {
      logPaths: { helper: path.join(folder, 'helper.log'), netcore: path.join(folder, 'netcore.log') },
      traces: createCommandTraces('win32', { LOCALAPPDATA: folder }),
      serviceState: async () => ({ status: 'present' }),
      probes: createOptionalProbes(run),
      lifecycle: createHelperLifecycle(),
    },
    ...changes,
  } as unknown as DiagnosticContext
  return { now, run, fetch, context }
}

const unpack = (bytes: unknown) => JSON.parse(gunzipSync(bytes as Buffer).toString())

test('a report has every section, says what is missing, and holds no secret', async () => {
  const { context, fetch, run } = setUp({
    networkHistory: () => ({
      ...history,
      events: [{ error_class: 'timeout', note: 'Bearer session-token' }],
      game_process_watch: { room_id: '8' },
    }),
  })
  const result = await uploadDiagnosticReport('  连不上', context, { role: 'host' })
  expect(result).toEqual({
    id: 'r-1',
    expiresAt: 'later',
    warnings: ['netcore 日志写入确认失败，可能缺少最新内容', 'netcore 日志尚未生成或无法读取'],
  })
  const [url, { headers, body }] = fetch.mock.calls[0]!
  expect([url, headers]).toMatchObject([
    'https://api/api/v1/me/diagnostic-reports',
    {
      Authorization: 'Bearer session-token',
      'X-Client-Online': 'online',
      'Content-Type': 'application/gzip',
    },
  ])
  const report = unpack(body)
  expect(report).toMatchObject({
    schema_version: 1,
    description: '  连不上',
    host: { id: 'local', system_processes: { status: 'present' } },
    network_history: {
      incident_history: { status: 'present' },
      manual_upload_context: {
        last_error_class: 'timeout',
        // This is the current room, not the one of the last failure.
        active_room: '8',
        recent_incident: { room_id: '7' },
        helper_health: { connected: true },
      },
    },
    network_environment: {
      captured_at: 'now',
      problem_context: { role: 'host' },
      service_state: { status: 'present' },
      windows_failure_evidence: { asked: 'network-evidence' },
      relay_endpoint_probes: [],
      helper_commands: { status: 'present' },
    },
    helper: { log_collection: { file_fallback: ['helper', 'netcore'] } },
  })
  const commands = report.network_environment.helper_commands.commands.flat()
  expect(new Set(commands.map(({ command }: { command: string }) => command))).toEqual(
    new Set(['network-evidence', 'version']),
  )
  expect(run).toHaveBeenCalledWith(expect.any(String), ['network-evidence', '15888'], expect.any(Object))
  const shipped = `client vostrala-helper.exe vostrala-netcore.exe vostrala-netcli.exe keystate-win32.node
    wintun.dll Packet.dll WinDivert64.sys WinDivert.dll client-artifact`
  expect(report.components.map(({ name }: { name: string }) => name)).toEqual(shipped.split(/\s+/))
  expect(report.components[1].version).toContain('version')
  expect(report.warnings).toContain('helper 日志仅包含最近 256 KiB')
  expect(report.warnings).toContain('helper_version_mismatch:client=1.2.0,helper=1.1.0')
  expect(JSON.stringify(report)).not.toMatch(/session-token|saved-token|hunter2/)
})

test('what can’t be gathered costs only its own section', async () => {
  const fail = () => Promise.reject(new Error('broken'))
  const { context, fetch } = setUp({ helper: fail, persistentHistory: fail, environment: fail })
  const { warnings } = await uploadDiagnosticReport(' ', context)
  expect(warnings[0]).toBe('Helper 诊断连接不可用，已尝试读取本地日志')
  expect(unpack(fetch.mock.calls[0]![1].body)).toMatchObject({
    description: '（无说明）',
    network_history: { incident_history: { status: 'unavailable' } },
    network_environment: { status: 'unavailable', service_state: { status: 'present' } },
    helper: { connection_error: 'broken', logs: [{ source: 'helper' }] },
  })
})

test('a report that can’t begin leaves nothing running', async () => {
  const persistentHistory = vi.fn(async () => ({}))
  const relayEndpoints = () => {
    throw new Error('no endpoints')
  }
  const { context } = setUp({ persistentHistory, relayEndpoints })
  await expect(uploadDiagnosticReport('x', context)).rejects.toThrow('no endpoints')
  expect(persistentHistory).not.toHaveBeenCalled()
})

test.each([
  ['a lost login', () => new Response('{}', { status: 409 }), '登录状态已变化，请重新登录后上传'],
  ['too many reports', () => new Response(null, { status: 429 }), '上传过于频繁，请稍后再试'],
  ['an unknown refusal', () => new Response(null, { status: 500 }), '诊断上传失败（500），请重试'],
  ['a success without a report', () => Response.json({}), '诊断上传失败（200），请重试'],
  [
    'no answer',
    () => {
      throw new TypeError('net::ERR_FAILED')
    },
    '上传失败，请重试',
  ],
])('the platform’s answer is %s', async (_case, reply, sentence) => {
  await expect(uploadDiagnosticReport('x', setUp({}, reply).context)).rejects.toThrow(sentence)
})

test.each([
  ['a long description', 'x'.repeat(2001), {}, '问题说明最多 2000 字'],
  ['nobody signed in', 'x', { session: () => null }, '请先登录后上传诊断信息'],
  [
    'too much text',
    'x',
    { networkHistory: () => ({ ...history, text: 'x'.repeat(6_291_456) }) },
    '诊断信息过大，请重试',
  ],
  [
    'too much that can’t be compressed',
    'x',
    { networkHistory: () => ({ ...history, text: randomBytes(2_200_000).toString('base64') }) },
    '诊断压缩包过大，请重试',
  ],
])('%s: nothing is sent', async (_case, description, changes, sentence) => {
  const { context, fetch } = setUp(changes)
  await expect(uploadDiagnosticReport(description, context)).rejects.toThrow(sentence)
  expect(fetch).not.toHaveBeenCalled()
})

test('one upload at a time; it ends with its account or its time, whatever still hangs', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  const { context, now } = setUp({ persistentHistory: () => new Promise(() => {}) })
  const switched = uploadDiagnosticReport('x', context)
  await expect(uploadDiagnosticReport('x', context)).rejects.toThrow('已有诊断信息正在上传')
  now.session = { id: 'online', token: 'another' }
  vi.advanceTimersByTime(200)
  await expect(switched).rejects.toThrow('账号已切换，请重新上传')

  const slow = uploadDiagnosticReport('x', context)
  vi.advanceTimersByTime(60_000)
  await expect(slow).rejects.toThrow('收集或上传超时，请重试')
  expect(vi.getTimerCount()).toBe(0)
})

test('a report with a delivery is kept under its id instead of sent', async () => {
  const persist = vi.fn(async (_bytes: Buffer) => {})
  const { context, fetch } = setUp({ delivery: { reportId: 'batch', persist } })
  await uploadDiagnosticReport('自动诊断：组网失败', context)
  const report = unpack(persist.mock.calls[0]![0])
  expect(report.report_id).toBe('batch')
  expect(report.network_history).not.toHaveProperty('manual_upload_context')
  expect(fetch).not.toHaveBeenCalled()
})
