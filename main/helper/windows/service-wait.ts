import { isRecord } from '../../ipc/read'
import type { Clock } from '../../system/clock'
import type { WindowsServiceSnapshot } from '../evidence/windows-service'

interface Wait {
  service: string
  serviceState: (signal: AbortSignal) => Promise<WindowsServiceSnapshot>
  connect: (budget: number) => Promise<boolean>
  /** False once the helper has answered but is too old for this client. */
  isCompatible: () => boolean
  signal: AbortSignal
  clock: Clock
}

const LIMIT = 90_000
const RECENT_BOOT = 180_000
const RUNNING_PATIENCE = 8000
const NEVER_STARTED = 1077
const AUTOMATIC = 2

const isBetween = (value: unknown, low: number, high: number) =>
  typeof value === 'number' && value >= low && value < high

/** Returns the entry of our service. Null if the service isn't complete or isn't from the expected folder. */
function findOwnService(snapshot: WindowsServiceSnapshot, name: string): WindowsServiceSnapshot | null {
  if (snapshot.source !== 'native_scm' || snapshot.status !== 'present' || !Array.isArray(snapshot.services))
    return null
  const service: unknown = snapshot.services.find((entry: unknown) => isRecord(entry) && entry.name === name)
  const isSound =
    isRecord(service) &&
    service.status === 'present' &&
    service.installation_owner_verified === true &&
    service.installed_path_matches === true &&
    service.executable_exists === true &&
    !service.config_error_code
  return isSound ? service : null
}

/** How long a service may stay as it is before it counts as stuck. */
function patience({ state, wait_hint_ms: hint }: WindowsServiceSnapshot): number {
  if (state === 'Running') return RUNNING_PATIENCE
  if (state === 'Start Pending')
    return Math.min(Math.max(typeof hint === 'number' ? hint : 10_000, 5000), 30_000)
  return Infinity
}

/** Waits for a service that is still starting, as right after boot, and connects. False if only a repair can help. */
export async function waitWindowsServiceStart(wait: Wait): Promise<boolean> {
  const { signal, clock } = wait
  const deadline = clock.now() + LIMIT
  const isOver = () => signal.aborted || clock.now() >= deadline
  let wasComingUp = false
  let seen = ''
  let seenAt = clock.now()

  while (!isOver() && wait.isCompatible()) {
    const snapshot = await wait.serviceState(signal)
    const service = findOwnService(snapshot, wait.service)
    if (!service) return false
    const isFreshBoot = isBetween(snapshot.system_uptime_ms, 0, RECENT_BOOT)
    const isDelayedStart =
      service.state === 'Stopped' &&
      service.exit_code === NEVER_STARTED &&
      service.start_mode === AUTOMATIC &&
      service.delayed_auto_start === true
    if (service.state === 'Start Pending' || (isDelayedStart && isFreshBoot)) wasComingUp = true
    else if (service.state !== 'Running' || !(wasComingUp || isFreshBoot)) return false

    const now = `${String(service.state)} ${String(service.checkpoint ?? 0)}`
    if (now !== seen) {
      seen = now
      seenAt = clock.now()
    }
    if (isOver() || clock.now() - seenAt > patience(service)) return false
    if (await wait.connect(Math.min(1000, deadline - clock.now()))) return !isOver()
    await clock.pause(Math.min(1000, Math.max(deadline - clock.now(), 0)), signal)
  }
  return false
}
