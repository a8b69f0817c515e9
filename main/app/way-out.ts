/**
 * Why the client is quitting. The reason decides what happens after the goodbye, which can't be undone: it has ended
 * the online session and the network. If the client must go on working after that, it starts again as a new process.
 *
 * | reason   | after the goodbye                                   | a start that came during the quit           |
 * |----------|-----------------------------------------------------|---------------------------------------------|
 * | quit     | quits                                               | starts the client again                     |
 * | shutdown | quits                                               | is dropped                                  |
 * | update   | waits for the installer to quit it, else restarts   | is dropped: the installer starts the client |
 * | query    | waits for Windows to end the process, else restarts | restarts without waiting                    |
 * | restart  | quits and starts again                              | brings its arguments                        |
 */
type Reason = 'quit' | 'shutdown' | 'update' | 'query' | 'restart'

/** If the client still runs after this time, the update has failed or Windows has cancelled the shutdown. */
const PATIENCE_MS: Partial<Record<Reason, number>> = { update: 120_000, query: 15_000 }

/** `OVERTAKEN[current][wanted]` is the reason that applies after `wanted` has come. If missing, `current` stays. */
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
    // The quit needs its own task. The shell runs microtasks during its `before-quit` event, and it would ignore a quit
    // that begins in one of them.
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

    /** Runs the goodbye. Returns whether the installer may start: not if the system has begun to go down meanwhile. */
    async leaveForUpdate() {
      await leave('update')
      return reason === 'update'
    },

    isGoodbyeSaid: () => isGoodbyeSaid,

    /** Called at another start of the client. If it is quitting, keeps `args` for the next client and returns true. */
    deferStart(args: string[]) {
      if (!reason) return false
      lateStart = [...args, ...(lateStart ?? [])]
      // The user can still start programs, so Windows has cancelled the shutdown.
      if (reason === 'query') void leave('restart')
      return true
    },

    /** Whether the installer may run now: not if another client follows, which it would end, nor in a shutdown. */
    mayInstall: () => reason === 'update' || (reason === 'quit' && !lateStart),

    /** Returns null if no client follows this one, else the arguments of all late starts, the newest first. */
    successor: () => (reason === 'restart' ? (lateStart ?? []) : reason === 'quit' ? lateStart : null),
  }
}
