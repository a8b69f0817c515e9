/*
 * Starts, stops and samples a core through the helper host and keeps the last status it got. The
 * methods alive(), tail() and commands() answer from that status without asking the host again.
 * When a call leaves the core's state open, the status counts as unknown. A stop that failed stays
 * pending, and the next start repeats it first. On Windows, sample() also collects signs of a bind
 * problem, from which connectivityFallback() derives other arguments for this start and later
 * ones.
 */
import { existsSync } from 'node:fs'
import type { LadderRung } from '@vostrala/api/records/net'
import type { OverlayCommands, OverlayFinding } from '../../../bridge'
import type { CoreHost, CoreStatus, StopTarget } from '../../helper/core-status'
import type { Clock } from '../../system/clock'
import type { ConnectivityFallback, CoreSample, OverlayBackend } from './backend'
import { BindEvidence } from './bind-evidence'
import { quoteCommandLine } from './command-line'
import { componentPath } from './components'
import { readCoreSample } from './core-sample'

/**
 * Counted from the last time the fallback was offered; each new offer extends it.
 */
const BIND_FALLBACK_MS = 600_000
const WITHOUT_BINDING = ['--bind-device=false']
/**
 * The exit reasons that tail() adds to the log as a line of their own.
 */
const tellingExits = [
  'unexpected_exit',
  'core_panic',
  'driver_initialization_failed',
  'address_in_use',
  'ipv4_addr_conflict',
]

const notRunning: CoreStatus = { running: false, pid: 0, tail: [], rpcPort: 0, jobError: '', argv: [] }

export interface CoreBackendDeps {
  host: CoreHost
  resourceDir: () => string
  platform: NodeJS.Platform
  /** Whether missing components can be downloaded. */
  canRepair: boolean
  hasLocalVirtualIp: (ip: string) => boolean
  clock: Clock
}

/** Drives the product's net core, which the helper service runs. */
export class CoreBackend implements OverlayBackend {
  readonly id = 'zivevu'
  private status = notRunning
  /**
   * While false, `status` may be out of date and alive() returns null.
   */
  private statusKnown = true
  /**
   * Names the core of the last start, so that a stop can't hit another one. Undefined until a
   * start has returned both an attempt id and a pid.
   */
  private stopTarget: StopTarget | undefined
  /**
   * Set before the host is asked to stop, and cleared only once the stop is confirmed.
   */
  private stopPending = false
  private hasCustomArgs = false
  private readonly evidence = new BindEvidence()
  private bindFallbackUntil = 0

  constructor(private readonly deps: CoreBackendDeps) {}

  private component(name: Parameters<typeof componentPath>[2]) {
    return componentPath(this.deps.resourceDir(), this.deps.platform, name)
  }

  probe(): OverlayFinding[] {
    if (existsSync(this.component('vostrala-netcore')) && existsSync(this.component('vostrala-netcli')))
      return []
    const { canRepair } = this.deps
    const remedy = canRepair
      ? '请点击「恢复组网组件」在线修复，或在隔离区恢复并添加信任'
      : '请先在隔离区恢复并添加信任，或重新安装客户端'
    const message = `缺少组网组件，可能被杀毒软件或 Windows 安全中心隔离。${remedy}`
    return [{ code: 'backend_missing', severity: 'error', message, fixable: canRepair }]
  }

  async start(
    config: Record<string, unknown>,
    rung: LadderRung,
    randomizePort: boolean,
    latencyFirst: boolean,
    extraArgs: string[],
  ) {
    const { host, platform, clock } = this.deps
    // If this stop fails again, the error ends the start, so no second core is started beside one
    // that may still run.
    if (this.stopPending) await this.stop()
    this.evidence.clear()
    // Reset before the host is called: if the start throws, alive() gives null instead of the
    // state of the previous core.
    this.status = notRunning
    this.statusKnown = false
    this.stopTarget = undefined
    this.hasCustomArgs = extraArgs.length > 0
    // The user's own arguments take precedence, so the fallback never replaces them.
    const avoidsBinding = platform === 'win32' && !this.hasCustomArgs && clock.now() < this.bindFallbackUntil
    const args = avoidsBinding ? WITHOUT_BINDING : extraArgs

    const status = await host.startCore(this.id, config, rung, randomizePort, latencyFirst, args)
    this.status = status
    this.statusKnown = true
    const { attemptId, instanceId } = status
    // A core that has already ended may have pid 0 in its status; its exit record can still supply
    // the pid.
    const pid = status.pid || status.exit?.pid
    if (attemptId && pid) this.stopTarget = { attemptId, pid, ...(instanceId && { instanceId }) }
    const commands = this.commands()
    if (commands) console.log(`[overlay] 核心 RPC 127.0.0.1:${status.rpcPort}；看邻居：${commands.peers}`)
  }

  async stop() {
    this.stopPending = true
    // Kept in a local variable, because a start during the wait below may replace the field.
    const target = this.stopTarget
    // Whether `this.status` belongs to the core that is being stopped. By now it may be that of a newer core.
    const isOurs = () =>
      !target || (this.status.attemptId === target.attemptId && this.status.instanceId === target.instanceId)
    try {
      await this.deps.host.stopCore(target)
    } catch (error) {
      // Here `stopPending` stays true, which makes the next start try again.
      if (isOurs()) this.statusKnown = false
      throw error
    }
    this.stopPending = false
    // The status of a newer core must survive the end of an older stop.
    if (!isOurs()) return
    this.status = { ...this.status, running: false, pid: 0 }
    this.statusKnown = true
    this.evidence.clear()
  }

  async updateConnectors(add: string[], remove: string[]): Promise<boolean> {
    const status = await this.deps.host.updateConnectors(add, remove)
    // Without a new status, the cached one stays as it was.
    if (!status) return false
    this.status = status
    this.statusKnown = true
    return true
  }

  alive() {
    return this.statusKnown ? this.status.running : null
  }

  tail(): string[] {
    const { running, exit, tail } = this.status
    const tells = !running && exit && !exit.requested && tellingExits.includes(exit.reason)
    return tells ? [...tail, `core_failure_kind=${exit.reason}`] : tail
  }

  connectivityFallback(): ConnectivityFallback | null {
    const { platform, clock } = this.deps
    // An unknown state counts as not alive here, because null is falsy, too.
    if (platform !== 'win32' || this.hasCustomArgs || !this.alive()) return null
    if (!this.evidence.isConclusive(clock.now())) return null
    // The problem stays on this machine, so the next rooms start with these arguments at once.
    this.bindFallbackUntil = clock.now() + BIND_FALLBACK_MS
    return { reason: 'windows_bind_timeout', args: WITHOUT_BINDING }
  }

  commands(): OverlayCommands | null {
    const { rpcPort, argv } = this.status
    if (!rpcPort) return null
    const line = (words: string[]) => quoteCommandLine(words, this.deps.platform)
    return {
      core: line(argv),
      peers: line([this.component('vostrala-netcli'), '-p', `127.0.0.1:${rpcPort}`, 'peer']),
      nettest: line([this.component('vostrala-helper'), 'nettest']),
    }
  }

  async sample(): Promise<CoreSample | null> {
    const { host, platform, clock, hasLocalVirtualIp } = this.deps
    // A failed call becomes null, so callers get no error but an unknown state.
    const reply = await host.sampleCore().catch(() => null)
    this.statusKnown = reply !== null
    if (!reply) return null
    // Stored even if the core has ended, so that alive() gives false and tail() can report the
    // exit.
    this.status = reply.status
    if (!reply.status.running) return null
    // Comes before the check for peers, because the log is of use even when the peer table can't
    // be read.
    if (platform === 'win32') this.evidence.observe(reply.status.pid, reply.status.tail, clock.now())
    if (!reply.peers) return null
    const sample = readCoreSample(reply.status, reply.peers, hasLocalVirtualIp)
    // Has to follow observe(): a reached peer outweighs signs found in the same sample.
    if (sample.transportConnected) this.evidence.refute()
    return sample
  }
}
