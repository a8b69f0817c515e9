import { Reply, type Call } from './call'
import { Refusal } from './refusal'
import { pathMatcher, type PathMatcher } from './routes'

interface Failure {
  status: number
  code?: string
  message?: string
  headers?: Record<string, string>
}

type Fault = { match: PathMatcher; left: number; run: (call: Call) => Promise<void> | Reply | void }

/** Trouble that tests order for the next calls of a path, written like a route: "POST /orders". */
export function createFaults() {
  let faults: Fault[] = []
  const releases = new Set<() => void>()
  const unanswered = new WeakSet<Call>()

  function order(route: string, times: number, run: Fault['run']) {
    faults.push({ match: pathMatcher(route), left: times, run })
  }

  function release() {
    for (const go of releases) go()
    releases.clear()
  }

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
    /** The calls get no answer until they are released. */
    hang(route: string, times = 1) {
      order(route, times, () => new Promise<void>((resolve) => void releases.add(resolve)))
    },
    /** The platform does the work, and a proxy's timeout comes back. A cut connection the browser would try again. */
    loseReply(route: string, times = 1) {
      order(route, times, (call) => void unanswered.add(call))
    },
    /** What the caller gets of the platform's answer. */
    deliver: (call: Call, answer: unknown) =>
      unanswered.has(call) ? new Reply(504, { 'Content-Type': 'text/html' }, 'Gateway Timeout') : answer,
    slow(route: string, milliseconds: number, times = 1) {
      order(route, times, () => new Promise((resolve) => void setTimeout(resolve, milliseconds).unref()))
    },
    /** Lets hanging calls go on and forgets what was ordered but not used. */
    clear() {
      faults = []
      release()
    },
    /** The answer that takes the place of the platform's own, if any. */
    async strike(call: Call): Promise<Reply | void> {
      const fault = faults.find((entry) => entry.match(call.method, call.path))
      if (!fault) return
      if (--fault.left <= 0) faults = faults.filter((entry) => entry !== fault)
      return fault.run(call)
    },
  }
}

export type Faults = ReturnType<typeof createFaults>
