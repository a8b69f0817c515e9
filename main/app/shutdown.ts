/** What the client does before it is gone. None of it may hold the user for long. */
interface Steps {
  platform: NodeJS.Platform
  /** Windows close from here on instead of hiding to the tray. */
  markQuitting: () => void
  /** Caches and preferences go to the disk, now. */
  flush: () => void
  /** Side by side: the room seat, the room network, the journals. They are told how long the system waits. */
  release: ((limitMs: number) => Promise<unknown>)[]
  reportExit: (limitMs: number) => Promise<void>
  endOnlineSession: () => Promise<void>
}

/** Each release has a limit of its own; this one is for the release that forgets it. */
const RELEASE_DEADLINE_MS = 3000

/** One goodbye for every way out: quitting, the system going down, an update. It never fails. */
export async function sayGoodbye(steps: Steps) {
  const limitMs = steps.platform === 'win32' ? 2000 : 3000
  try {
    steps.markQuitting()
    steps.flush()
    await Promise.race([
      Promise.allSettled(steps.release.map(async (release) => release(limitMs))),
      new Promise((resolve) => setTimeout(resolve, RELEASE_DEADLINE_MS)),
    ])
    // The platform hears all of the above only within the online session, so that ends last.
    await steps.reportExit(limitMs)
    await steps.endOnlineSession()
  } catch (error) {
    console.warn('[client] 退出清理失败', error)
  }
}
