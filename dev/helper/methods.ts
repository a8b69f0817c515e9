import { setTimeout as pause } from 'node:timers/promises'
import type { SimulatedCore } from './core'
import type { HelperScript } from './script'

export type Params = Record<string, unknown>
type Method = (params: Params, emit: (event: string, payload: unknown) => void) => unknown

interface Deps {
  build: string
  core: SimulatedCore
  script: HelperScript
}

const CHUNK = 16_384
const WORK_MS = 600

const approvalFinding = {
  code: 'needs_system_approval',
  severity: 'error',
  message: '请在系统设置 → 通用 → 登录项与扩展中允许「沃斯拉」后台服务',
  fixable: false,
}

const stats = (isBad: boolean) => ({
  rtt_ms: isBad ? 140 : 22,
  p95_ms: isBad ? 320 : 31,
  jitter_ms: isBad ? 60 : 2,
  loss_pct: isBad ? 12 : 0,
  up_loss_pct: isBad ? 10 : 0,
  sent: 40,
  received: isBad ? 35 : 40,
})

/** Everything that the client may ask of a helper, with answers of the right shape. */
export function createMethods({ build, core, script }: Deps): Record<string, Method> {
  const check = () => (script.needsApproval ? [approvalFinding] : [])
  let test = { id: 0, peer: '', readyAt: 0 }
  let deepReadyAt = 0
  let snapshot = Buffer.alloc(0)

  function testResult() {
    if (Date.now() < test.readyAt) return { running: true, id: test.id }
    const text = `目标 ${test.peer}\n[通过] 往返 20 次，平均 22 ms\n[通过] 1400 字节的包能到达`
    return { running: false, id: test.id, report: { text, passed: 2, warnings: 0, failed: 0 } }
  }

  function readStatus<T>(read: () => T): T {
    if (script.isStatusLost) throw new Error('组网核心状态读取失败')
    return read()
  }

  return {
    Diagnose: check,

    async Satisfy(_params, emit) {
      for (const step of ['正在抑制「发现新网络」弹窗', '正在为组网放行防火墙']) {
        emit('progress', { step })
        await pause(50)
      }
      return check()
    },

    StartOverlay: (params) => core.start(params),
    StopOverlay: () => core.stop(),
    StopOverlayForAttempt({ attempt_id }) {
      if (core.status().attempt_id === attempt_id) core.stop()
    },
    UpdateConnectors: ({ add, remove }) => core.updateConnectors(add as string[], remove as string[]),
    Status: () => readStatus(core.status),
    Sample: () => readStatus(core.sample),
    SettleNicMetric: () => null,
    EnableBroadcast: () => [],
    Cleanup: () => core.stop(),

    QualityConfigure: ({ anchor_ip, nodes, node_tcp }) => ({
      anchor: anchor_ip ? stats(script.isQualityBad && !node_tcp) : null,
      node: (nodes as string[]).length > 0 ? stats(script.isQualityBad && !node_tcp) : null,
      listening: true,
    }),
    QualityProbeTCP: () => ({ sent: 5, loss_pct: 0, rtt_ms: 24 }),

    NettestProbe({ peer_ip }) {
      test = { id: test.id + 1, peer: String(peer_ip), readyAt: Date.now() + WORK_MS }
      return testResult()
    },
    NettestResult: testResult,

    DeepBegin() {
      deepReadyAt = Date.now() + WORK_MS
    },
    DeepRead: () =>
      Date.now() < deepReadyAt
        ? { running: true }
        : {
            running: false,
            result: { status: 'complete', game_discovery: { status: 'present', records: [] } },
          },

    DiagnosticBegin() {
      const document = {
        status: 'present',
        captured_at: new Date().toISOString(),
        warnings: [],
        components: [{ name: 'helper', version: build }],
        logs: [{ source: 'netcore', text: core.status().tail.join('\n') }],
        host: { connected: true, pid: process.pid, core_lifecycle: [] },
      }
      snapshot = Buffer.from(JSON.stringify(document))
    },
    DiagnosticRead({ offset }) {
      const start = Number(offset)
      return { ready: true, size: snapshot.length, data: snapshot.toString('base64', start, start + CHUNK) }
    },

    GameCrashWatch({ targets }) {
      const startedAt = new Date().toISOString()
      return {
        targets: (targets as Params[]).map(({ pid }) => ({ pid, started_at: startedAt, status: 'watching' })),
      }
    },
    GameCrashCollect: ({ pid }) => ({ status: 'present', pid, records: [] }),

    RepairCommandPrepare: () => ({ token: 'ABCDEFGHIJKLMNOPQRSTUVWXYZ' }),
    RepairCommandStart: () => null,
    RepairCommandRead({ stream, offset }) {
      const output = Buffer.from(stream === 'stdout' ? 'simulated\n' : '')
      const state = { state: 'succeeded', exit_code: 0, stdout_size: 10, stderr_size: 0 }
      return { data: output.toString('base64', Number(offset)), next_offset: output.length, state }
    },
    RepairCommandCancel: () => null,
  }
}
