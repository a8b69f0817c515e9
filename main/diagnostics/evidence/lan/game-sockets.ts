/*
 * Turns a list of games into one PowerShell run that reads their sockets and firewall rules. The
 * selected games go into the preamble as input and the fixed script follows it. On platforms other
 * than Windows nothing is run.
 */
import {
  diagnosticScriptPreamble,
  runDiagnosticPowerShell,
  type ScriptResult,
} from '../diagnostic-powershell'
import { isPid, MOST_GAMES, type GameProcess } from '../games/process-list'
import { thisMachine, type Machine } from '../machine'
import { gameSocketsScript } from './game-sockets.ps1'

const PHASES = ['udp_endpoints', 'tcp_endpoints', 'firewall', 'complete']
const BUDGET_MS = 8000

/**
 * Allows 1 to 80 letters, digits, underscores, spaces, dots or hyphens before `.exe`, so quotes
 * and path separators are refused.
 */
export const isProgramName = (name: unknown): name is string =>
  typeof name === 'string' && /^[\p{L}\p{N}_ .-]{1,80}\.exe$/iu.test(name)

/**
 * The cap comes after the filter, so a refused game takes no place.
 */
export function gameNetworkScript(games: GameProcess[]): string {
  const selected = games.filter(({ pid, name }) => isPid(pid) && isProgramName(name)).slice(0, MOST_GAMES)
  return (
    diagnosticScriptPreamble({ games: selected.map(({ pid, name }) => ({ pid, name })) }) + gameSocketsScript
  )
}

/** Returns the sockets of the games, and the firewall rules for their programs. Never rejects. */
export async function gameSocketSnapshot(
  games: GameProcess[],
  signal: AbortSignal,
  { platform, run, env }: Machine = thisMachine,
): Promise<ScriptResult> {
  if (platform !== 'win32') return { status: 'unsupported' }
  return runDiagnosticPowerShell(gameNetworkScript(games), signal, BUDGET_MS, PHASES, run, env)
}
