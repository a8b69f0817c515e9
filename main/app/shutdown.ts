/** What the client does before it is gone. None of it may hold the user for long. */
interface Steps {
  platform: NodeJS.Platform
  /** Windows close from here on instead of hiding to the tray. */
  markQuitting: () => void
  /** To the disk, now: caches first, then preferences. */
  flush: (() => void)[]
  /** Side by side: the room seat, the room network, the report of this exit. */
  release: ((limitMs: number) => Promise<unknown>)[]
  /** Last of all, since the server hears the others only within it. */
  endOnlineSession: () => Promise<unknown>
}

/** Each step has a limit of its own; this one is for the step that forgets it. */
const within = (limitMs: number, steps: Promise<unknown>[]) =>
  Promise.race([Promise.allSettled(steps), new Promise((resolve) => setTimeout(resolve, limitMs))])

/** One shutdown for every way out: quitting, the system going down, an update. It runs once. */
export function createShutdown(steps: Steps) {
  const limit = steps.platform === 'win32' ? 2000 : 3000
  let running: Promise<void> | null = null
  let done = false

  async function leave() {
    steps.markQuitting()
    for (const flush of steps.flush) {
      try {
        flush()
      } catch (error) {
        console.warn('[client] 退出时保存失败', error)
      }
    }
    await within(
      limit,
      steps.release.map(async (release) => release(limit)),
    )
    await within(limit, [steps.endOnlineSession()])
    done = true
  }

  return {
    run: () => (running ??= leave()),
    isDone: () => done,
  }
}
