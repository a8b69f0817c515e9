import type { HelperService } from '../../../helper'
import { isRecord } from '../../../ipc/read'
import { componentPath } from '../../../overlay/backends/components'
import type { Fields } from '../../shapes'
import { MAX_EVIDENCE_BYTES, readEvidence, type EvidenceMachine } from '../encoded-powershell'

const LIMIT_MS = 11_000
const MOST_ENTRIES = 64
const MOST_PORTS = 24
const MAX_PORT = 65_535
/** The number of ports on which the net core listens. The first one is `listener_base`, and the others follow it. */
const LISTENERS = 4

const isPort = (port: unknown, highest = MAX_PORT): port is number =>
  Number.isInteger(port) && Number(port) >= 1 && Number(port) <= highest

/** Returns the ports on which the net core has listened recently, as the helper remembers them, the newest first. */
export function networkEvidencePorts(helper: unknown): number[] {
  const host = isRecord(helper) && helper.host
  const lifecycle = isRecord(host) && host.core_lifecycle
  if (!Array.isArray(lifecycle)) return []
  const ports = lifecycle
    .slice(-MOST_ENTRIES)
    .toReversed()
    .filter(isRecord)
    .flatMap(({ rpc_port: rpc, listener_base: base }) => [
      ...(isPort(rpc) ? [rpc] : []),
      ...(isPort(base, MAX_PORT - LISTENERS + 1)
        ? Array.from({ length: LISTENERS }, (_, index) => base + index)
        : []),
    ])
  return [...new Set(ports)].slice(0, MOST_PORTS)
}

interface Machine extends EvidenceMachine {
  helperService: Pick<HelperService, 'traces'>
}

/** Asks the helper program for the sockets and filters on the ports of the net core. Never rejects. */
export async function windowsFailureEvidence(
  signal: AbortSignal,
  resourceDir: string,
  helper: unknown,
  { platform, run, helperService }: Machine,
): Promise<Fields> {
  if (platform !== 'win32') return { status: 'unsupported' }
  if (signal.aborted) return { status: 'cancelled' }
  const result = await helperService.traces.spawnTracedHelperCommand(
    'network-evidence',
    run,
    componentPath(resourceDir, platform, 'vostrala-helper'),
    ['network-evidence', ...networkEvidencePorts(helper).map(String)],
    { timeout: LIMIT_MS, maxBuffer: MAX_EVIDENCE_BYTES, signal },
  )
  return readEvidence(result, signal, 'evidence_query_failed_or_timed_out')
}
