import { randomUUID } from 'node:crypto'
import type { RepairResult, RepairStage } from '../../../bridge/records/repair'
import type { Clock } from '../../system/clock'
import { errorCodeOf } from '../../system/error-code'
import type { RepairProgress } from '../installation'
import type { HelperLifecycle } from '../lifecycle'
import type { HelperLink } from '../link'
import type { MacDaemon } from './daemon'
import type { HelperRegistration } from './registration'
import { DaemonStatus } from './sm-app-service'

interface Deps {
  registration?: HelperRegistration
  lifecycle: HelperLifecycle
  clock: Clock
}

const ANSWER_LIMIT = 12_000
const APPROVAL_MESSAGE = 'macOS 尚未允许组网服务在后台运行，系统授权完成前无法修复。'
const FAILURE_MESSAGE = '组网服务修复未完成，已保留本次修复记录。'

/** The stages whose end is reported in this file. `installDaemon` reports the others itself. */
const OWN_STAGES: RepairStage[] = ['lifecycle_lock', 'verify_service', 'wait_running', 'handshake']

const macRepairFailure = (failure: Omit<RepairResult, 'ok' | 'message'>): RepairResult => ({
  ...failure,
  ok: false,
  message: failure.errorCode === 'REQUIRES_APPROVAL' ? APPROVAL_MESSAGE : FAILURE_MESSAGE,
})

export function createMacRepair(link: HelperLink, mac: MacDaemon, deps: Deps) {
  const { registration, lifecycle, clock } = deps

  function isRightHelper(): boolean {
    const hello = link.client.info()
    return (
      hello?.version === 1 &&
      hello.platform === 'darwin' &&
      !link.client.tooOld() &&
      link.appVersion !== '' &&
      hello.build === link.appVersion
    )
  }

  return async function repairMacService(
    connecting: Promise<unknown> | null,
    onProgress?: RepairProgress,
  ): Promise<RepairResult> {
    const operationId = randomUUID()
    const startedAt = performance.now()
    let stage: RepairStage = 'lifecycle_lock'

    const begin = (next: RepairStage) => {
      stage = next
      onProgress?.({ operationId, stage, state: 'running' })
    }
    const end = (state: 'succeeded' | 'failed') => onProgress?.({ operationId, stage, state })
    const finished = (result: string, detail?: unknown, more: object = {}) =>
      lifecycle.recordHelperLifecycle('repair_finished', startedAt, result, detail, { operationId, ...more })
    const fail = (errorCode: string, more: Partial<RepairResult> = {}) => {
      end('failed')
      return macRepairFailure({ operationId, stage, errorCode, ...more })
    }

    async function succeed(result: string): Promise<RepairResult> {
      await mac.confirmRegistration()
      end('succeeded')
      mac.daemonRetryAt = -Infinity
      finished(result)
      return { ok: true, operationId, stage }
    }

    function failToSpawn() {
      finished('launchd_ex_config')
      return fail('LAUNCHD_EX_CONFIG', { timedOut: true })
    }

    async function waitForAnswer(): Promise<RepairResult> {
      begin('wait_running')
      const waitingSince = clock.now()
      const timeLeft = () => Math.max(waitingSince + ANSWER_LIMIT - clock.now(), 0)
      let isSpawnChecked = false
      while (timeLeft() > 0) {
        if (mac.readDaemonStatus() === DaemonStatus.RequiresApproval) return fail('REQUIRES_APPROVAL')
        if (await link.tryOpen(timeLeft())) {
          end('succeeded')
          begin('handshake')
          return isRightHelper() ? succeed('handshake_verified') : fail('HELLO_MISMATCH')
        }
        if (link.incompatible) return fail('PROTOCOL_MISMATCH', { stage: 'handshake' })
        if (!isSpawnChecked && clock.now() - waitingSince >= 3000) {
          isSpawnChecked = true
          if (await mac.failsToSpawn(1500)) return failToSpawn()
        }
        await clock.pause(Math.min(300, timeLeft()))
      }
      return (await mac.failsToSpawn(1500)) ? failToSpawn() : fail('ETIMEDOUT', { timedOut: true })
    }

    async function run(): Promise<RepairResult> {
      begin('lifecycle_lock')
      await connecting
      end('succeeded')

      begin('verify_service')
      if (!link.isMacDaemon) return fail('NATIVE_MODULE_UNAVAILABLE')
      // If the daemon's files have changed, it is replaced. A pending registration has the new files already.
      const changed = registration ? (await registration.changed()) && !(await registration.pending()) : false
      const status = mac.readDaemonStatus()
      if (mac.daemonApproval) return fail('REQUIRES_APPROVAL')
      link.forgetHelper()
      const isInPlace = !mac.unregistering && !changed && status === DaemonStatus.Enabled
      if (isInPlace && (await link.tryOpen(1200)) && isRightHelper()) return succeed('already_available')
      end('succeeded')

      const isReached = link.client.connected()
      const failsToSpawn = status === DaemonStatus.Enabled && !isReached && (await mac.failsToSpawn(1500))
      stage = 'create_service'
      const unregisterFirst =
        failsToSpawn || status === DaemonStatus.Enabled || isReached || mac.unregistering !== null
      const installed = await mac.installDaemon(unregisterFirst, operationId, onProgress)
      return installed.ok ? waitForAnswer() : macRepairFailure(installed)
    }

    lifecycle.recordHelperLifecycle('repair_started', startedAt, 'started', undefined, { operationId })
    try {
      return await run()
    } catch (error) {
      const code = errorCodeOf(error)
      if (OWN_STAGES.includes(stage)) end('failed')
      finished('failed', error, { stage })
      return macRepairFailure({
        operationId,
        stage,
        errorCode: typeof code === 'string' ? code : 'MAC_REPAIR_FAILED',
      })
    }
  }
}
