import { Reply, type Call } from './call'
import { Refusal } from './refusal'
import { pathMatcher, type PathMatcher } from './routes'

interface Failure {
  status: number
  code?: string
  message?: string
  headers?: Record<string, string>
}

/** A call of the API, or a frame of the realtime service. A frame's method is `WS`, and its path is its type. */
type Asked = Pick<Call, 'method' | 'path'>

type Fault = { match: PathMatcher; left: number; run: (asked: Asked) => Promise<void> | Reply | void }

/**
 * Makes the next calls of a route fail or wait, for tests. A route is a text like "POST /orders" or "act.message.send".
 * A star in it matches any text: "GET *". API routes start with a slash, so "/*" doesn't affect the realtime service.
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
    /** Answers in the platform's place, like a broken proxy. The answer is empty unless `body` is given. */
    garble(route: string, { status = 200, body = '' } = {}, times = 1) {
      order(route, times, () => new Reply(status, { 'Content-Type': 'text/html' }, body))
    },
    /** Holds the calls back until `clear`. The platform then handles them, even if the caller has given up by then. */
    hang(route: string, times = 1) {
      order(route, times, untilReleased)
    },
    /** The calls never reach the platform, and the caller gets no answer and no error. */
    drop(route: string, times = 1) {
      order(route, times, () => new Promise(() => {}))
    },
    slow(route: string, milliseconds: number, times = 1) {
      order(route, times, () => new Promise((resolve) => void setTimeout(resolve, milliseconds).unref()))
    },
    /** The platform does the work at once, but its answer is held back until `clear`. */
    holdReply(route: string, times = 1) {
      order(route, times, (asked) => void held.add(asked))
    },
    /**
     * The platform does the work, but the caller gets a proxy's timeout, or nothing over a socket. The connection isn't
     * cut, because the browser would then send the call again.
     */
    loseReply(route: string, times = 1) {
      order(route, times, (asked) => void lost.add(asked))
    },
    /** How many calls have been affected since the last `clear`. */
    struck: () => struck.size,
    /** How many affected calls were given up by their caller before an answer came. */
    abandoned: () => abandoned.size,
    /** Releases all calls and answers that are held back, and cancels the faults that weren't used yet. */
    clear() {
      faults = []
      struck.clear()
      abandoned.clear()
      for (const go of releases) go()
      releases.clear()
    },

    /** Called before the work. Returns an answer that replaces the platform's, or a promise if the work must wait. */
    strike(asked: Asked): Promise<void> | Reply | void {
      const fault = faults.find((entry) => entry.match(asked.method, asked.path))
      if (!fault) return
      struck.add(asked)
      if (--fault.left <= 0) faults = faults.filter((entry) => entry !== fault)
      return fault.run(asked)
    },
    /** Called when the caller has closed the connection before the answer. */
    hungUp(asked: Asked) {
      if (struck.has(asked)) abandoned.add(asked)
    },
    /** Called after the work. Waits while the answer is held back, and returns whether the caller gets it at all. */
    async letsReplyThrough(asked: Asked): Promise<boolean> {
      if (held.has(asked)) await untilReleased()
      return !lost.has(asked)
    },
  }
}

export type Faults = ReturnType<typeof createFaults>
