import { withinLimit } from '../system/time-limit'

type OperationQueue = ReturnType<typeof createOperationQueue>

/** Runs operations one after another, so that none reads a file that another one is replacing. */
export function createOperationQueue() {
  let last: Promise<unknown> = Promise.resolve()
  let length = 0

  return {
    /** The number of operations that are waiting or running. */
    length: () => length,

    /** Rejects if the operation fails; the next still runs. An operation that waits for its own queue never ends. */
    run<Result>(operation: () => Promise<Result>): Promise<Result> {
      length++
      const own = last.then(operation).finally(() => length--)
      last = own.catch(() => {})
      return own
    },

    /** Resolves when the queue is empty, even if operations were added in the meantime. */
    async flush() {
      while (length > 0) await last
    },
  }
}

/** Collects the queues of one kind of store, to flush them at quit. The limit is for a disk that hangs. */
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
