import { setTimeout as pause } from 'node:timers/promises'
import type { SimulatedCore } from './core'
import type { RepairCommands } from './repair-commands'
import type { HelperScript } from './script'

export type Params = Record<string, unknown>
type Method = (params: Params, emit: (event: string, payload: unknown) => void) => unknown

interface Deps {
  build: string
  core: SimulatedCore
  repairCommands: RepairCommands['methods']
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

/** The result of a deep test. With `peer`, the test also exchanges packets on every layer that games use. */
function deepResult({ peer, capture }: { peer: string; capture: boolean }) {
  const layers = ['unicast', 'broadcast', 'multicast']
  const results = layers.map((layer) => ({ layer, status: 'pass', peer_ip: peer, sent: 20, received: 20 }))
  return {
    status: 'complete',
    game_discovery: { status: 'present', records: [] },
    ...(peer && { layered_network: { passed: results.length, warnings: 0, failed: 0, results } }),
    ...(capture && { capture: { status: 'present', packets: [] } }),
  }
}

/** Returns all methods that the client may call, with answers of the right shape. */
export function createMethods({ build, core, repairCommands, script }: Deps): Record<string, Method> {
  const check = () => (script.needsApproval ? [approvalFinding] : [])
  let test = { id: 0, peer: '', readyAt: 0 }
  let deep = { peer: '', capture: false, readyAt: 0 }
  let snapshot = Buffer.alloc(0)
  /** Start times by pid. If the start time changed, the client would take it for another process with the same pid. */
  const processStarts = new Map<unknown, string>()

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

    DeepBegin({ peer_ip, capture }) {
      deep = { peer: String(peer_ip), capture: capture === true, readyAt: Date.now() + WORK_MS }
    },
    DeepRead: () =>
      Date.now() < deep.readyAt ? { running: true } : { running: false, result: deepResult(deep) },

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
      const answers = (targets as Params[]).map(({ pid }) => {
        const startedAt = processStarts.get(pid) ?? new Date().toISOString()
        processStarts.set(pid, startedAt)
        return { pid, started_at: startedAt, status: 'watching' }
      })
      return { targets: answers }
    },
    // With the status `present`, the client would report a crash of every game that the user closes.
    GameCrashCollect: ({ pid }) => ({ status: 'not_found', pid, records: [] }),

    ...repairCommands,
  }
}
