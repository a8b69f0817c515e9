import type { HelperManager, HelperService } from '../../helper'
import { readLogTails } from '../../helper/evidence/log-tails'
import { isRecord, isText } from '../../ipc/read'
import { withinLimit } from '../../system/time-limit'
import type { Fields } from '../shapes'
import { sanitizeServiceEvidence, type ServiceSnapshot } from './repair-assessment'

export interface EvidenceSources {
  platform: NodeJS.Platform
  helper: Pick<HelperService, 'macEvidence' | 'serviceState' | 'lifecycle' | 'logPaths'>
  connection: () => { connected: boolean; build: string | null }
  probe: HelperManager['probeService']
}

const PLATFORM_LIMIT_MS = 1500
/** The wait for a snapshot ends after this time, even if its queries don't end at `PLATFORM_LIMIT_MS`. */
const SNAPSHOT_LIMIT_MS = 1800
const EVIDENCE_LIMIT_MS = 2000
const MAX_RECORDS = 64
const MAX_RECORDS_BYTES = 98_304
/** The log is read from this many seconds before the repair's start. */
const LOG_MARGIN_SECONDS = 15
const MAX_LOG_SECONDS = 600

const INSTALL_LINE =
  /\b(?:service_install_stage|service_registration_readback|service_operation|installation_state|service_retry) (\{.*\})\s*$/

/** Returns what `collect` returns, `failed` if it fails, or `timedOut` after `limitMs`, because the repair waits. */
const bounded = <Result>(
  limitMs: number,
  collect: () => Promise<Result>,
  timedOut: Fields,
  failed: Fields,
): Promise<Result | Fields> =>
  withinLimit(
    limitMs,
    Promise.resolve()
      .then(collect)
      .catch(() => failed),
    timedOut,
  )

const unavailable = (reason: string): Fields => ({ status: 'unavailable', reason })
const unknownProbe = (reason: string): Fields => ({ schema_version: 1, status: 'unknown', reason })

function parseRecord(text: string | undefined): Fields | null {
  try {
    const record: unknown = JSON.parse(text ?? '')
    return isRecord(record) ? record : null
  } catch {
    return null
  }
}

/** Collects evidence of the helper service before and after a repair. All steps have limits, since the repair waits. */
export function createRepairEvidence({ platform, helper, connection, probe }: EvidenceSources) {
  const platformSnapshot = (signal: AbortSignal): Promise<unknown> =>
    platform === 'darwin' ? helper.macEvidence.macReadonlySnapshot(signal) : helper.serviceState(signal)

  function readMacHistory(operationId: string): Fields {
    const records = [
      ...helper.lifecycle.helperLifecycleHistory(),
      ...helper.macEvidence.preUnregisterSamples(),
    ]
      .filter((record) => record.operation_id === operationId)
      .slice(-MAX_RECORDS)
      .map((record) => sanitizeServiceEvidence(record))
    const status = records.length > 0 ? 'present' : 'unavailable'
    return { status, source: 'macos_repair_history', records }
  }

  /** Returns what the installer has written about this repair to its own logs. */
  async function readInstallLogs(operationId: string): Promise<Fields> {
    const signal = AbortSignal.timeout(SNAPSHOT_LIMIT_MS)
    const sources = ['install', 'install_state'] as const
    const { logs, files } = await readLogTails(helper.logPaths, sources, signal)
    // Only the last records are kept below, so the most important ones come last: those of `install_state`, which tell
    // the outcome, and of each source the newest. `logs` begins with the newest file, so its order is reversed.
    const oldestFirst = sources.flatMap((source) => logs.filter((log) => log.source === source).toReversed())
    const found = oldestFirst.flatMap(({ source, text }) =>
      text
        .split('\n')
        .map((line) => parseRecord(source === 'install' ? INSTALL_LINE.exec(line)?.[1] : line))
        .filter((record) => record?.operation_id === operationId && record.source === 'repair')
        .map((record) => sanitizeServiceEvidence(record)),
    )
    const records = found.slice(-MAX_RECORDS)
    // Records in the middle are removed, because the first and the last ones say the most.
    while (records.length > 2 && JSON.stringify(records).length > MAX_RECORDS_BYTES)
      records.splice(Math.floor(records.length / 2), 1)
    return {
      status: records.length > 0 ? 'present' : 'unavailable',
      records,
      truncated: records.length < found.length || files.some(({ truncated }) => truncated),
      log_files: files,
    }
  }

  return {
    async serviceSnapshot(): Promise<ServiceSnapshot> {
      const [service, answer] = await Promise.all([
        bounded<unknown>(
          SNAPSHOT_LIMIT_MS,
          () => platformSnapshot(AbortSignal.timeout(PLATFORM_LIMIT_MS)),
          unavailable('snapshot_timeout'),
          unavailable('snapshot_failed'),
        ),
        bounded<unknown>(
          SNAPSHOT_LIMIT_MS,
          probe,
          unknownProbe('probe_timeout'),
          unknownProbe('probe_failed'),
        ),
      ])
      const { connected, build } = connection()
      return {
        ...(sanitizeServiceEvidence(service) as Fields),
        helper_probe: sanitizeServiceEvidence(answer),
        helper_connection: {
          connected,
          build: isText(build) && /^[\w.+-]{1,64}$/.test(build) ? build : null,
        },
      }
    },

    async nativeEvidence(operationId: string | undefined): Promise<Fields> {
      if (!operationId) return unavailable('operation_id_missing')
      return bounded(
        EVIDENCE_LIMIT_MS,
        async () => (platform === 'darwin' ? readMacHistory(operationId) : readInstallLogs(operationId)),
        unavailable('native_evidence_timeout'),
        unavailable('native_evidence_failed'),
      )
    },

    /** Returns what the system has logged about the helper's daemon since the repair began. */
    async launchdLog(startedAt: string): Promise<unknown> {
      const seconds = Math.ceil((Date.now() - Date.parse(startedAt)) / 1000) + LOG_MARGIN_SECONDS
      if (!(seconds <= MAX_LOG_SECONDS)) return { status: 'not_collected', reason: 'window_too_old' }
      const log = await bounded<unknown>(
        5000,
        () => helper.macEvidence.launchdUnifiedLog(seconds, AbortSignal.timeout(4500)),
        unavailable('snapshot_timeout'),
        unavailable('snapshot_failed'),
      )
      return sanitizeServiceEvidence(log)
    },
  }
}
