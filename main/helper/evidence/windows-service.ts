import path from 'node:path'
import { isRecord } from '../../ipc/read'
import { errorCodeOf } from '../../system/error-code'
import type { ProcessRunner } from '../../system/process-runner'
import { windowsTool } from '../../system/windows-tool'
import type { CommandTraces } from './command-trace'

export type WindowsServiceSnapshot = Record<string, unknown>

interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  resourceDir: () => string
  run: ProcessRunner
  traces: Pick<CommandTraces, 'spawnTracedHelperCommand'>
}

const SERVICES = ['VostralaHelper', 'VostralaWandertuftHelper']
const STATES = [
  '',
  'Stopped',
  'Start Pending',
  'Stop Pending',
  'Running',
  'Continue Pending',
  'Pause Pending',
  'Paused',
]
const DOES_NOT_EXIST = 1060

function serviceQueryFailure(error: unknown, signal: AbortSignal): WindowsServiceSnapshot {
  const code = errorCodeOf(error)
  return {
    status: signal.aborted ? 'cancelled' : 'unavailable',
    reason: 'service_query_failed_or_timed_out',
    ...(code !== undefined && { error_code: code }),
  }
}

/** Reads the number after a key at the start of a line. Null if there is none. */
function readNumber(output: string, key: string, radix = 10): number | null {
  const digits = new RegExp(`^[ \\t]*${key}[ \\t]*:[ \\t]*([0-9a-f]+)`, 'im').exec(output)?.[1]
  const value = digits === undefined ? NaN : Number.parseInt(digits, radix)
  return Number.isNaN(value) ? null : value
}

function readState(output: string): WindowsServiceSnapshot {
  const code = readNumber(output, 'STATE')
  const state = code === null ? undefined : STATES[code]
  const pid = readNumber(output, 'PID')
  const exitCode = readNumber(output, 'WIN32_EXIT_CODE')
  const serviceExitCode = readNumber(output, 'SERVICE_EXIT_CODE')
  if (!state || pid === null || exitCode === null || serviceExitCode === null)
    return { status: 'decode_failed' }
  return {
    status: 'present',
    state_code: code,
    state,
    pid,
    exit_code: exitCode,
    service_exit_code: serviceExitCode,
  }
}

function readConfig(output: string): WindowsServiceSnapshot {
  const startMode = readNumber(output, 'START_TYPE')
  const serviceType = readNumber(output, 'TYPE', 16)
  if (startMode === null || serviceType === null) return { status: 'decode_failed' }
  return { status: 'present', start_mode: startMode, service_type: serviceType }
}

/** Asks `sc.exe` about the services of both editions. This tool can't tell who has installed them. */
async function queryServicesWithSc(signal: AbortSignal, machine: Machine, primary: WindowsServiceSnapshot) {
  if (signal.aborted) return { status: 'cancelled', primary_query: primary }
  const observedAt = new Date().toISOString()
  const sc = windowsTool(machine.env, 'sc.exe')

  async function query(
    verb: 'queryex' | 'qc',
    service: string,
    read: (output: string) => WindowsServiceSnapshot,
  ) {
    const { error, stdout } = await machine.run(sc, [verb, service], {
      timeout: 2000,
      maxBuffer: 8192,
      signal,
    })
    if (!error) return read(stdout)
    return error.code === DOES_NOT_EXIST
      ? { status: 'missing', error_code: DOES_NOT_EXIST }
      : serviceQueryFailure(error, signal)
  }

  const services = await Promise.all(
    SERVICES.map(async (name): Promise<WindowsServiceSnapshot> => {
      const [state, config] = await Promise.all([
        query('queryex', name, readState),
        query('qc', name, readConfig),
      ])
      return { name, ...state, config_query: config, identity_status: 'not_collected' }
    }),
  )
  const known = services.filter(({ status }) => status === 'present' || status === 'missing').length
  const status = known === services.length ? 'present' : known > 0 ? 'partial' : 'unavailable'
  return {
    status: signal.aborted ? 'cancelled' : status,
    source: 'windows_sc_fallback',
    observed_at: observedAt,
    captured_at: new Date().toISOString(),
    primary_query: primary,
    services,
  }
}

/** Returns the state of the helper's service. Asks the helper program, or `sc.exe` if the helper can't answer. */
export async function windowsServiceState(
  signal: AbortSignal,
  machine: Machine,
): Promise<WindowsServiceSnapshot> {
  if (machine.platform !== 'win32') return { status: 'unsupported' }
  if (signal.aborted) return { status: 'cancelled' }
  const { error, stdout } = await machine.traces.spawnTracedHelperCommand(
    'service-status',
    machine.run,
    path.join(machine.resourceDir(), 'vostrala-helper.exe'),
    ['service-status'],
    { timeout: 4000, maxBuffer: 16_384, signal },
  )
  if (error) return queryServicesWithSc(signal, machine, serviceQueryFailure(error, signal))
  let answer: unknown
  try {
    answer = JSON.parse(stdout.replace(/^\uFEFF/, '').trim())
  } catch {
    answer = null
  }
  if (!isRecord(answer)) return queryServicesWithSc(signal, machine, { status: 'decode_failed' })
  if (answer.status === 'present' || answer.status === 'partial') return answer
  return queryServicesWithSc(signal, machine, answer)
}
