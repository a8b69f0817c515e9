import { Reply, type Call } from './call'
import { Refusal } from './refusal'
import { pathMatcher, type PathMatcher } from './routes'

interface Failure {
  status: number
  code?: string
  message?: string
  headers?: Record<string, string>
}

/** A call of the API, or a frame of the realtime service: its method is WS, and its path the type. */
type Asked = Pick<Call, 'method' | 'path'>

type Fault = { match: PathMatcher; left: number; run: (asked: Asked) => Promise<void> | Reply | void }

/**
 * Trouble that tests order for the next calls of a route: "POST /orders", "act.message.send", or with a star for any
 * text, "GET *". Routes of the API start with a slash, so "/*" leaves the realtime service alone.
 */
export function createFaults() {
  let faults: Fault[] = []
  const releases = new Set<() => void>()
  const lost = new WeakSet<Asked>()
  const held = new WeakSet<Asked>()
  const struck = new Set<Asked>()
  const abandoned = new Set<Asked>()

  function order(route: string, times: number, run: Fault['run']) {
    faults.push({ match: pathMatcher(route), left: times, run })
  }

  const untilReleased = () => new Promise<void>((resolve) => void releases.add(resolve))

  return {
    fail(
      route: string,
      { status, code = 'internal', message = '服务暂时不可用', headers }: Failure,
      times = 1,
    ) {
      order(route, times, () => {
        throw new Refusal(status, code, message, undefined, headers)
      })
    },
    /** What a broken proxy says in the platform's place: nothing at all, unless there is a body. */
    garble(route: string, { status = 200, body = '' } = {}, times = 1) {
      order(route, times, () => new Reply(status, { 'Content-Type': 'text/html' }, body))
    },
    /** The platform starts with the calls only when they are released, even if the caller has given up by then. */
    hang(route: string, times = 1) {
      order(route, times, untilReleased)
    },
    /** The calls never reach the platform, and nobody tells the caller. */
    drop(route: string, times = 1) {
      order(route, times, () => new Promise(() => {}))
    },
    slow(route: string, milliseconds: number, times = 1) {
      order(route, times, () => new Promise((resolve) => void setTimeout(resolve, milliseconds).unref()))
    },
    /** The platform does the work at once, and its answer comes when it is released. */
    holdReply(route: string, times = 1) {
      order(route, times, (asked) => void held.add(asked))
    },
    /**
     * The platform does the work, and a proxy's timeout comes back; over a socket nothing does. A cut connection the
     * browser would try again.
     */
    loseReply(route: string, times = 1) {
      order(route, times, (asked) => void lost.add(asked))
    },
    /** How many calls have met trouble since the last `clear`. */
    struck: () => struck.size,
    /** How many of them were given up by their caller before an answer came. */
    abandoned: () => abandoned.size,
    /** Lets calls and answers that wait go on, and forgets what was ordered but not used. */
    clear() {
      faults = []
      struck.clear()
      abandoned.clear()
      for (const go of releases) go()
      releases.clear()
    },

    /** Before the work. The answer that takes the place of the platform's own, if any; a promise only if it waits. */
    strike(asked: Asked): Promise<void> | Reply | void {
      const fault = faults.find((entry) => entry.match(asked.method, asked.path))
      if (!fault) return
      struck.add(asked)
      if (--fault.left <= 0) faults = faults.filter((entry) => entry !== fault)
      return fault.run(asked)
    },
    /** The caller has hung up. */
    hungUp(asked: Asked) {
      if (struck.has(asked)) abandoned.add(asked)
    },
    /** After the work: whether its answer reaches the caller, as soon as it may. */
    async letsReplyThrough(asked: Asked): Promise<boolean> {
      if (held.has(asked)) await untilReleased()
      return !lost.has(asked)
    },
  }
}

export type Faults = ReturnType<typeof createFaults>
