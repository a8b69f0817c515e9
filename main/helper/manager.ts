import type { OverlayFinding } from '../../bridge/records/overlay'
import type { RepairResult } from '../../bridge/records/repair'
import { systemClock, type Clock } from '../system/clock'
import { createCoreControl } from './core'
import type { CoreHost } from './core-status'
import { createExtraConnections } from './extra-connections'
import { createForeignInstallation, type Installation, type RepairProgress } from './installation'
import type { HelperLifecycle } from './lifecycle'
import { createHelperLink, type HelperLink } from './link'
import type { OverlayHost } from './overlay-host'
import { createPreparation } from './preparation'
import { probeHelper } from './probe'
import { repairCommandMethods, type HelperAddress } from './protocol'
import { createRoomNetwork } from './room-network'

export interface HelperManagerDeps {
  platform: NodeJS.Platform
  appVersion: string
  address: HelperAddress
  /** Whether this is a developer's helper. The client then only connects to it, and never installs or repairs it. */
  isDevSession: boolean
  /** How the helper is installed on this system; without it the client only connects. */
  install?: (link: HelperLink) => Installation
  lifecycle: HelperLifecycle
  clock?: Clock
}

export type HelperManager = ReturnType<typeof createHelperManager>

/** The client's side of the helper service. Everything in the main process that needs the service comes here. */
export function createHelperManager(deps: HelperManagerDeps) {
  const { platform, appVersion, address, isDevSession, lifecycle, clock = systemClock } = deps
  const link = createHelperLink({
    address,
    appVersion,
    isDevSession,
    onProgress: (text) => preparation.onProgress(text),
    lifecycle,
    clock,
  })
  const installation = (!isDevSession && deps.install?.(link)) || createForeignInstallation(link)
  const canRepair = installation.repair !== undefined
  let connecting: { activating: boolean; done: Promise<boolean> } | null = null
  let repairing: Promise<RepairResult> | null = null

  /** Connects, or shares a running connect. With `activate`, it only shares one that may also start the service. */
  async function ensure(activate: boolean, budget?: number): Promise<boolean> {
    while (repairing || connecting) {
      if (repairing) {
        await repairing.catch(() => {})
        continue
      }
      const shared = connecting!
      const result = await shared.done
      if (!activate || shared.activating) return result
    }
    const startedAt = performance.now()
    const own = {
      activating: activate,
      done: installation
        .doConnect(activate, budget)
        .catch((error: unknown) => {
          lifecycle.recordHelperLifecycle('connect', startedAt, 'connect_or_handshake_failed', error)
          return false
        })
        .finally(() => {
          connecting = null
        }),
    }
    connecting = own
    return own.done
  }

  function unavailable(): OverlayFinding {
    const finding = (message: string, fixable: boolean): OverlayFinding => ({
      code: 'helper_unavailable',
      severity: 'error',
      message,
      fixable,
    })
    if (isDevSession) return finding('开发 Helper 连接失败，请重新运行 dev:client', false)
    const blocked = installation.blockedBy?.()
    if (blocked) return blocked
    if (!canRepair) return finding(link.connectionError, false)
    return link.incompatible
      ? finding('组网服务版本过旧，点击「修复组网服务」更新', true)
      : finding('组网服务未运行，点击「修复组网服务」重新安装', true)
  }

  async function requireConnection() {
    if (!(await ensure(true))) throw new Error(unavailable().message)
  }

  async function repairService(onProgress?: RepairProgress): Promise<RepairResult> {
    if (!installation.repair)
      return { ok: false, stage: 'client', message: '当前系统不支持在客户端里修复组网服务，请重新安装客户端' }
    if (link.windowsReinstallRequired) return link.windowsReinstallRequired
    repairing ??= installation.repair(connecting?.done ?? null, onProgress).finally(() => {
      repairing = null
    })
    return repairing
  }

  const preparation = createPreparation({
    link,
    installation,
    ensure,
    unavailable,
    repairService,
    repairsItself: platform === 'win32' && canRepair,
  })
  const core = createCoreControl({ link, ensure, requireConnection, lifecycle, clock })

  const manager = {
    ...core,
    ...preparation.host,
    ...createRoomNetwork({ link, requireConnection, clock }),
    ...createExtraConnections({ link, platform, clock }),

    /** Called at start-up. Connects as far as this is possible without asking the user anything. */
    async initialize() {
      const isConnected = await ensure(false)
      if (isDevSession && !isConnected) throw new Error(unavailable().message)
      if (installation.isEnabled?.()) await ensure(true)
    },

    repairService(onProgress?: RepairProgress) {
      preparation.noteRepair()
      return repairService(onProgress)
    },

    probeService: () => probeHelper(address, { version: appVersion, platform }),

    /** `assertAllowed` is called just before the command: the permission may have ended while the client connected. */
    async repairCommand(name: string, params: object, assertAllowed = () => {}): Promise<unknown> {
      const method = repairCommandMethods.find((known) => known === name)
      if (!method) throw new Error('无效的命令接口')
      if (!(await ensure(false))) throw new Error('组网服务未连接，无法执行管理员命令')
      if (!link.client.offers(method)) throw new Error('当前组网组件尚不支持 AI 命令执行')
      assertAllowed()
      return link.client.call(method, params)
    },
  }
  return manager satisfies OverlayHost & CoreHost
}
