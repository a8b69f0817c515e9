import { randomUUID } from 'node:crypto'
import type { HelperScript } from './script'

/** Another member of the room's network. */
export interface SimulatedPeer {
  virtualIp: string
  nickname?: string
  latencyMs?: number
  lossPct?: number
  link?: 'p2p' | 'relay'
}

interface Rung {
  name?: string
  peers?: string[]
}

interface Run {
  attemptId: string
  instanceId: string
  pid: number
  startedAt: number
  rung: Rung
  argv: string[]
  config: Record<string, unknown>
  exit?: { reason: string; exit_code: number | null; requested: boolean; at: string }
}

interface Deps {
  script: HelperScript
  /** Returns the other members of the network that this config belongs to. */
  peers: (config: Record<string, unknown>) => SimulatedPeer[]
  log: (line: string) => void
  now: () => number
}

const CONNECT_MS = 200
const BYTES_PER_MS = 24
const MAX_TAIL = 200

export type SimulatedCore = ReturnType<typeof createSimulatedCore>

/** Simulates a net core with members, traffic, a log and crashes. No process is started. */
export function createSimulatedCore({ script, peers, log, now }: Deps) {
  let run: Run | null = null
  let lastPid = 4200
  let tail: string[] = []

  function say(line: string) {
    tail = [...tail, line].slice(-MAX_TAIL)
    log(line)
  }

  const isRunning = () => run !== null && !run.exit

  function status() {
    const exit = run?.exit && { attempt_id: run.attemptId, pid: run.pid, ...run.exit }
    return {
      running: isRunning(),
      pid: isRunning() ? run!.pid : 0,
      tail,
      rpc_port: isRunning() ? 15_888 : 0,
      job_error: '',
      argv: run?.argv ?? [],
      attempt_id: run?.attemptId,
      instance_id: run?.instanceId,
      ...(exit && { exit }),
    }
  }

  function end(reason: string, exitCode: number | null, requested: boolean) {
    if (!run || run.exit) return
    run.exit = { reason, exit_code: exitCode, requested, at: new Date().toISOString() }
  }

  /** Formats a size as the real core prints it. */
  const size = (bytes: number) => `${(bytes / 1000).toFixed(2)} KiB`

  function rows() {
    if (!run) return []
    const row = { lat_ms: '-', loss_rate: '-', nat_type: 'PortRestricted', rx_bytes: '0 B', tx_bytes: '0 B' }
    // Every machine has the loopback address, so the client believes that the network adapter is ready.
    const own = { ...row, id: '1', ipv4: '127.0.0.1', hostname: '本机', cost: 'Local' }
    const age = now() - run.startedAt
    if (age < CONNECT_MS || script.deadRungs.has(run.rung.name ?? '')) return [own]
    const traffic = { rx_bytes: size(age * BYTES_PER_MS), tx_bytes: size((age * BYTES_PER_MS) / 3) }
    const entry = { ...row, id: '2', ipv4: '', hostname: 'PublicServer_dev', cost: 'p2p', lat_ms: '9.00' }
    // `peers` is called each time, because people come and go while the core runs. Addresses serve as lasting ids.
    const others = peers(run.config).map((peer) => ({
      ...row,
      ...traffic,
      id: peer.virtualIp.replaceAll('.', ''),
      ipv4: peer.virtualIp,
      hostname: peer.nickname ?? '',
      cost: peer.link === 'relay' ? 'relay(2)' : 'p2p',
      lat_ms: (peer.latencyMs ?? 20).toFixed(2),
      loss_rate: ((peer.lossPct ?? 0) / 100).toFixed(3),
    }))
    return [own, entry, ...others]
  }

  return {
    status,
    isRunning,

    start(params: Record<string, unknown>) {
      const rung = (params.rung ?? {}) as Rung
      lastPid += 1
      run = {
        attemptId: randomUUID(),
        instanceId: randomUUID(),
        pid: lastPid,
        startedAt: now(),
        rung,
        argv: ['vostrala-netcore', ...(rung.peers ?? []).flatMap((url) => ['--peers', url])],
        config: (params.config ?? {}) as Record<string, unknown>,
      }
      tail = []
      say(`started on ${rung.name ?? 'a rung without a name'}, pid ${run.pid}`)
      return status()
    },

    /** Stops the core on request, which isn't reported as a crash. */
    stop() {
      if (!isRunning()) return
      say('stopped on request')
      end('requested', 0, true)
    },

    /** Lets the core crash after it has logged `lastWords`. */
    crash(lastWords: string[] = [], reason = 'unexpected_exit') {
      for (const line of lastWords) say(line)
      end(reason, 1, false)
    },

    updateConnectors(add: string[], remove: string[]) {
      if (run) run.rung.peers = [...(run.rung.peers ?? []).filter((url) => !remove.includes(url)), ...add]
      say(`connectors +${add.length} -${remove.length}`)
      return status()
    },

    sample: () => ({ status: status(), peers: isRunning() ? rows() : [] }),
  }
}
