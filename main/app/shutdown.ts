/** What the client does before it is gone. Every step has its own way to give up; none may hold the user for long. */
interface Steps {
  platform: NodeJS.Platform
  /** Windows close from here on instead of hiding to the tray. */
  markQuitting: () => void
  /** To the disk, now: caches first, then preferences. */
  flush: (() => void)[]
  /** What others wait for, side by side: the room seat, the room network, the journals. */
  release: ((limitMs: number) => Promise<unknown>)[]
  /** The last words to the server, one after the other; the end of the online session comes last. */
  farewell: ((limitMs: number) => Promise<unknown>)[]
}

function within(promise: Promise<unknown>, limitMs: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, limitMs)
    promise
      .catch((error: unknown) => console.warn('[client] 退出时有步骤失败', error))
      .finally(() => {
        clearTimeout(timer)
        resolve()
      })
  })
}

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
    await within(Promise.allSettled(steps.release.map(async (release) => release(limit))), limit)
    for (const say of steps.farewell)
      await within(
        Promise.resolve().then(() => say(limit)),
        limit,
      )
    done = true
  }

  return {
    run: () => (running ??= leave()),
    isDone: () => done,
  }
}
