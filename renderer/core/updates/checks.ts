import { watch } from 'vue'
import { bridge } from '../bridge'
import { failureText } from '../failure-text'
import { fetchLatestRelease, machineOf, type ClientRelease } from './release'
import {
  finding,
  updateAvailable,
  updateCheckError,
  updateChecking,
  updateDialogOpen,
  updaterState,
} from './state'

const PERIOD_MS = 600_000
/** Each check is shifted by up to this time, so that clients that started together don't all check at once. */
const SPREAD_MS = 60_000
const SILENT_SPACING_MS = 300_000

/** A 'silent' check never interrupts the user. A 'manual' check always gives the user an answer. */
type Source = 'manual' | 'startup' | 'silent'

interface Check {
  source: Source
  channel: string | undefined
  done: Promise<ClientRelease | null>
}

let running: Check | null = null
let lastStart = -Infinity
let timer: ReturnType<typeof setTimeout> | undefined
let stops: (() => void)[] | null = null

/**
 * Requests the latest release, of `channel` or else of the user's channel. Returns null if the check was skipped, has
 * failed or was replaced by another one. If the same check is already running, returns its result.
 */
export function checkForUpdate(source: Source = 'manual', channel?: string): Promise<ClientRelease | null> {
  if (running && running.channel === channel) {
    if (source === 'manual' || running.source === 'silent') running.source = source
    return running.done
  }
  const sinceLast = Date.now() - lastStart
  // A negative `sinceLast` means that the clock was set back. Checks must not wait until it has caught up.
  if (source === 'silent' && (running || (sinceLast >= 0 && sinceLast < SILENT_SPACING_MS))) {
    return Promise.resolve(null)
  }
  lastStart = Date.now()
  updateChecking.value = true
  updateCheckError.value = null
  const check: Check = { source, channel, done: Promise.resolve(null) }
  running = check
  check.done = run(check)
  return check.done
}

async function run(check: Check): Promise<ClientRelease | null> {
  try {
    const [machine, prefs, release] = await Promise.all([
      finding.value?.machine ?? bridge().app.info().then(machineOf),
      bridge().prefs.get(),
      fetchLatestRelease(check.channel),
    ])
    if (running !== check) return null
    finding.value = {
      release,
      machine,
      skippedVersion: prefs.skippedVersion,
      useInternalFeed: check.channel === 'internal' && prefs.updateChannel !== 'internal',
    }
    announce(release, check.source)
    return release
  } catch (error) {
    if (running === check) updateCheckError.value = failureText(error, '检查更新失败')
    return null
  } finally {
    if (running === check) {
      running = null
      updateChecking.value = false
      scheduleNext()
    }
  }
}

function announce({ mandatory, update_available: newer, latest }: ClientRelease, source: Source) {
  if (!mandatory && !(newer && latest)) updateDialogOpen.value = false
  else if (source === 'manual' || (source === 'startup' && updateAvailable.value))
    updateDialogOpen.value = true
}

const checkSilently = () => void checkForUpdate('silent')

function scheduleNext() {
  clearTimeout(timer)
  if (stops) timer = setTimeout(checkSilently, PERIOD_MS + (Math.random() * 2 - 1) * SPREAD_MS)
}

function followUpdater(): () => void {
  let told = false
  const stop = bridge().update.onStateChange((state) => {
    told = true
    updaterState.value = state
  })
  bridge()
    .update.state()
    .then((state) => {
      // If a change was pushed before this answer came, the answer is outdated.
      if (!told) updaterState.value = state
    })
    .catch(() => {})
  return stop
}

/** Checks for an update now, about every ten minutes, and whenever the user comes back to the client. */
export function startUpdateChecks(userId: () => number | undefined): void {
  if (stops) return
  window.addEventListener('focus', checkSilently)
  window.addEventListener('online', checkSilently)
  stops = [
    followUpdater(),
    bridge().app.onSystemResume(checkSilently),
    bridge().window.onVisibilityChange((visible) => visible && checkSilently()),
    watch(userId, (id) => id !== undefined && checkSilently()),
    () => window.removeEventListener('focus', checkSilently),
    () => window.removeEventListener('online', checkSilently),
  ]
  void checkForUpdate('startup')
}

export function stopUpdateChecks(): void {
  for (const stop of stops ?? []) stop()
  stops = null
  clearTimeout(timer)
  running = null
  updateChecking.value = false
  updateDialogOpen.value = false
}
