/** The steps of the goodbye, which runs before the client quits. None of them may keep the user waiting for long. */
interface Steps {
  platform: NodeJS.Platform
  /** The system is going down, and may end the process at any moment. */
  isSystemWaiting: boolean
  /** Hides the client. From now on, closing a window destroys it instead of hiding it in the tray. */
  withdraw: () => void
  /** Writes caches and preferences to the disk before it returns. */
  flush: () => void
  releaseSeat: () => Promise<void>
  /** Clean-ups that run while the seat is released, such as stopping the room network. Each is given a time limit. */
  release: ((limitMs: number) => Promise<unknown>)[]
  reportExit: (limitMs: number) => Promise<void>
  endOnlineSession: () => Promise<void>
}

/** The limit for all of `release` together, in case a clean-up ignores the limit that it is given. */
const RELEASE_DEADLINE_MS = 3000

/** Runs before every end of the client: a quit, a shutdown of the system or an update. Never rejects. */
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
    // The online session must end last: the platform accepts the release requests only during it. If the system is
    // going down, only the seat is awaited. The process could end before the room network stops, and leave the account
    // online.
    await (steps.isSystemWaiting ? seat : released)
    await steps.reportExit(limitMs)
    await steps.endOnlineSession()
    await released
  } catch (error) {
    console.warn('[client] 退出清理失败', error)
  }
}
