/** What the client does before it is gone. None of it may hold the user for long. */
interface Steps {
  platform: NodeJS.Platform
  /** The system is going down, and may end the process at any moment. */
  isSystemWaiting: boolean
  /** The client goes out of sight, and its windows close from here on instead of hiding to the tray. */
  withdraw: () => void
  /** Caches and preferences go to the disk, now. */
  flush: () => void
  releaseSeat: () => Promise<void>
  /** Side by side with the seat: the room network, the journals. They are told how long the system waits. */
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
    steps.withdraw()
    steps.flush()
    const seat = steps.releaseSeat()
    const released = Promise.race([
      Promise.allSettled([seat, ...steps.release.map(async (release) => release(limitMs))]),
      new Promise((resolve) => setTimeout(resolve, RELEASE_DEADLINE_MS)),
    ])
    // The platform hears of these only within the online session, so that ends last. But a system that goes down
    // would end the process while the room network is still stopping, and leave the account online.
    await (steps.isSystemWaiting ? seat : released)
    await steps.reportExit(limitMs)
    await steps.endOnlineSession()
    await released
  } catch (error) {
    console.warn('[client] 退出清理失败', error)
  }
}
