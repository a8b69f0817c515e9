import { isIPv4 } from 'node:net'
import {
  diagnosticScriptPreamble,
  runDiagnosticPowerShell,
  type ScriptResult,
} from '../diagnostic-powershell'
import { thisMachine, type Machine } from '../machine'
import { windowsNetworkScript } from './windows-network.ps1'

const PHASES = ['adapters', 'routes', 'selected_routes', 'firewall', 'related_software', 'complete']
/** Addresses for broadcast, for the multicast groups by which games find each other, and for the internet. */
const TARGETS = ['255.255.255.255', '239.255.77.77', '224.0.2.60', '8.8.8.8']
const MOST_GIVEN_TARGETS = 4

export function windowsNetworkSnapshotScript(targets: string[], relatedSoftware: boolean): string {
  const given = targets.filter((target) => isIPv4(target)).slice(0, MOST_GIVEN_TARGETS)
  const input = { targets: [...new Set([...TARGETS, ...given])], related_software: relatedSoftware }
  return diagnosticScriptPreamble(input) + windowsNetworkScript
}

/** Returns the adapters, routes and firewall of Windows. Never rejects; the status elsewhere is `unsupported`. */
export async function windowsNetworkSnapshot(
  signal: AbortSignal,
  targets: string[] = [],
  relatedSoftware = false,
  { platform, run, env }: Machine = thisMachine,
): Promise<ScriptResult> {
  if (platform !== 'win32') return { status: 'unsupported' }
  const script = windowsNetworkSnapshotScript(targets, relatedSoftware)
  return runDiagnosticPowerShell(script, signal, relatedSoftware ? 8000 : 5000, PHASES, run, env)
}
