import type { ProblemContext } from '../../../bridge'
import { mergeHelperLogs } from '../../helper/evidence/log-tails'
import { allNamed } from '../../system/all-named'
import { limitedSignal } from '../../system/time-limit'
import type { DiagnosticContext } from '../context'
import { collectComponents } from '../evidence/host/components'
import { hostRecord } from '../evidence/host/host-record'
import { systemProcessSnapshot } from '../evidence/host/processes'
import { adapterProvenance } from '../evidence/network/adapters'
import { windowsFailureEvidence } from '../evidence/network/failure-evidence'
import { probeRelayEndpoints } from '../evidence/network/relay-probes'
import { helperWarnings, versionMismatch } from './helper-warnings'
import { manualUploadContext } from './manual-upload-context'

const HELPER_LIMIT_MS = 20_000
/** Matches descriptions that were written by the client itself and not by the user. */
const AUTOMATIC = /^(自动诊断|联网测试)：/

/** Returns a part of the report. If it can't be collected, only this part is `unavailable`. */
async function orUnavailable<Part>(collect: () => Promise<Part>) {
  try {
    return await collect()
  } catch {
    return { status: 'unavailable' } as const
  }
}

/** Collects everything that a report contains, from the client, the helper and the machine. */
export async function collectReport(
  description: string,
  context: DiagnosticContext,
  problem: ProblemContext,
  signal: AbortSignal,
) {
  const { helperService } = context
  // The history and the endpoints are read first, before they change. If a read throws, no task has been started yet.
  const history = context.networkHistory()
  const relayEndpoints = context.relayEndpoints()
  // This limit is only for the helper. If it hangs, its logs are still read from the disk.
  const askHelper = (until: AbortSignal) => context.helper(limitedSignal(until, HELPER_LIMIT_MS))

  const componentsFound = collectComponents(context, signal)
  // The environment's script waits for the components. At the same time as the scripts below, it might take too long.
  const environmentFound = componentsFound.then(() =>
    orUnavailable(() => context.environment(signal, { relatedSoftware: problem.relatedSoftware === true })),
  )

  const found = await allNamed({
    incidents: orUnavailable(() => context.persistentHistory()),
    relays: probeRelayEndpoints(relayEndpoints, signal),
    service:
      context.platform === 'darwin'
        ? helperService.macEvidence.macDeepSnapshot(signal)
        : helperService.serviceState(signal),
    processes: systemProcessSnapshot(signal, context),
    adapters: adapterProvenance(signal, context),
    helper: mergeHelperLogs(askHelper, helperService.logPaths, signal),
    components: componentsFound,
    environment: environmentFound,
  })
  const { incidents, helper } = found
  const failures = await windowsFailureEvidence(signal, context.resourceDir, helper, context)
  // This is read last, so that it includes the commands which were run for this report.
  const commands = await helperService.traces.readHelperCommandTraces(signal)

  const warnings = helperWarnings(helper)
  return {
    userWarnings: warnings.user,
    sections: {
      host: { ...hostRecord(), system_processes: found.processes },
      network_history: {
        ...history,
        incident_history: incidents,
        ...(!AUTOMATIC.test(description) && {
          manual_upload_context: manualUploadContext(history, incidents, helper),
        }),
      },
      network_environment: {
        ...found.environment,
        adapter_provenance: found.adapters,
        problem_context: problem,
        service_state: found.service,
        windows_failure_evidence: failures,
        relay_endpoint_probes: found.relays,
        helper_connection_history: helperService.lifecycle.helperLifecycleHistory(),
        ...(commands && { helper_commands: commands }),
        optional_probe_failures: helperService.probes.optionalProbeFailures(),
      },
      components: found.components,
      helper,
      warnings: [...warnings.report, ...versionMismatch(context.version, helper)],
    },
  }
}
