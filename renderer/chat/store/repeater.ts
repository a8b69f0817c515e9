import type { ChatState } from './state'

/**
 * Runs `work` once at a time for each conversation. A request during a run shares this run. With `again`, the work is
 * then repeated, because the first answer may be older than the reason for the request. Failures are ignored.
 */
export function createRepeater(state: ChatState, work: (id: number) => Promise<unknown>) {
  const runs = new Map<number, { again: boolean; done?: Promise<void> }>()
  state.onReset(() => runs.clear())

  function request(id: number, again = true): Promise<void> {
    const running = runs.get(id)
    if (running) {
      running.again ||= again
      return running.done!
    }
    const isCurrent = state.begin()
    const run: { again: boolean; done?: Promise<void> } = { again: true }
    runs.set(id, run)
    async function repeat() {
      while (run.again && isCurrent()) {
        run.again = false
        await work(id).catch(() => {})
      }
      if (isCurrent()) runs.delete(id)
    }
    return (run.done = repeat())
  }

  return { request, isRunning: (id: number) => runs.has(id) }
}
