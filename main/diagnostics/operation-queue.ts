import { withinLimit } from '../system/time-limit'

type OperationQueue = ReturnType<typeof createOperationQueue>

/** One operation after another, so that none reads a file that another is about to replace. */
export function createOperationQueue() {
  let last: Promise<unknown> = Promise.resolve()
  let length = 0

  return {
    /** How many wait or run. */
    length: () => length,

    /** A failure is its caller's and doesn't stop the next. An operation that waits for the same queue waits for ever. */
    run<Result>(operation: () => Promise<Result>): Promise<Result> {
      length++
      const own = last.then(operation).finally(() => length--)
      last = own.catch(() => {})
      return own
    },

    /** Settles when nothing is left, what came meanwhile included. */
    async flush() {
      while (length > 0) await last
    },
  }
}

/** The queues of every store of one kind, for the way out: a disk that hangs must not keep the client. */
export function createFlushable() {
  const queues = new Set<OperationQueue>()
  return {
    add: (queue: OperationQueue) => void queues.add(queue),
    flush: async (limitMs = 1500): Promise<void> => {
      const flushed = Promise.all([...queues].map((queue) => queue.flush()))
      await withinLimit(limitMs, flushed, undefined)
    },
  }
}
