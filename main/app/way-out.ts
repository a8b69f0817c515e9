/**
 * Why the client leaves, which decides what follows its goodbye. Nothing can be taken back after the goodbye (the
 * session has ended, the network is down), so the only way to a working client is a new process.
 *
 * | reason   | after the goodbye                                   | a start that came meanwhile                 |
 * |----------|-----------------------------------------------------|---------------------------------------------|
 * | quit     | quits                                               | starts the client again                     |
 * | shutdown | quits                                               | is dropped                                  |
 * | update   | waits for the installer to quit it, else restarts   | is dropped: the installer starts the client |
 * | query    | waits for Windows to end the process, else restarts | restarts without waiting                    |
 * | restart  | quits and starts again                              | brings its arguments                        |
 */
type Reason = 'quit' | 'shutdown' | 'update' | 'query' | 'restart'

/** Windows never says that a shutdown was called off: only that we are still here tells us. */
const PATIENCE_MS: Partial<Record<Reason, number>> = { update: 120_000, query: 15_000 }

/** What a new reason makes of the one that holds; where nothing is said, that one stays. */
const OVERTAKEN: Record<Reason, Partial<Record<Reason, Reason>>> = {
  quit: { shutdown: 'shutdown', query: 'shutdown' },
  shutdown: {},
  update: { shutdown: 'shutdown', query: 'query', restart: 'restart' },
  query: { shutdown: 'shutdown', quit: 'shutdown', restart: 'restart' },
  restart: { shutdown: 'shutdown', query: 'query' },
}

interface Deps {
  /** Runs once, and never fails. */
  goodbye: (isSystemWaiting: boolean) => Promise<void>
  quit: () => void
}

export function createWayOut(deps: Deps) {
  let reason: Reason | null = null
  let goodbye: Promise<void> | null = null
  let isGoodbyeSaid = false
  let lateStart: string[] | null = null
  let next: NodeJS.Timeout | undefined

  function proceed(current: Reason) {
    const patience = PATIENCE_MS[current]
    clearTimeout(next)
    // Even the quit gets a task of its own: the shell runs microtasks inside its before-quit, and then forgets a
    // quit that began in one of them.
    next = patience ? setTimeout(() => void leave('restart'), patience) : setTimeout(deps.quit)
  }

  async function leave(wanted: Reason) {
    const before = reason
    reason = before ? (OVERTAKEN[before][wanted] ?? before) : wanted
    if (isGoodbyeSaid && reason !== before) proceed(reason)
    await (goodbye ??= deps.goodbye(wanted === 'shutdown' || wanted === 'query').then(() => {
      isGoodbyeSaid = true
      proceed(reason!)
    }))
  }

  return {
    leave: (wanted: Exclude<Reason, 'update'>) => void leave(wanted),

    /** Says goodbye, and whether the installer may still start: the system may have begun to go down meanwhile. */
    async leaveForUpdate() {
      await leave('update')
      return reason === 'update'
    },

    isGoodbyeSaid: () => isGoodbyeSaid,

    /** Keeps a start that finds the client leaving. False while it runs: the start is then the caller's. */
    deferStart(args: string[]) {
      if (!reason) return false
      lateStart = [...args, ...(lateStart ?? [])]
      // Somebody still starts programs, so the shutdown was called off.
      if (reason === 'query') void leave('restart')
      return true
    },

    /** At the very end. An installer would end the client that follows, or be ended half-way by the system. */
    mayInstall: () => reason === 'update' || (reason === 'quit' && !lateStart),

    /** At the very end: null when no client follows this one, else the arguments of the late starts, newest first. */
    successor: () => (reason === 'restart' ? (lateStart ?? []) : reason === 'quit' ? lateStart : null),
  }
}
