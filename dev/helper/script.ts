/** What happens to a call: `hang` never answers, `drop` ends the connection, `result` replaces the helper's answer. */
export type Fault = 'hang' | 'drop' | { error: string } | { delayMs: number } | { result: unknown }

export interface RecordedCall {
  method: string
  params: Record<string, unknown>
  /** What the connection was opened for. Missing for the client's long-lived connection. */
  purpose?: string
}

const MAX_CALLS = 500

export type HelperScript = ReturnType<typeof createHelperScript>

/** Settings with which developers and tests control the helper. All can be changed at any time. */
export function createHelperScript() {
  const faults = new Map<string, { fault: Fault; left: number }>()
  const calls: RecordedCall[] = []

  return {
    /** Names of rungs, the ways to connect, on which the core never reaches anybody. */
    deadRungs: new Set<string>(),
    /** The helper answers, but can't read the core's status. */
    isStatusLost: false,
    /** UDP loses packets; TCP stays clean. */
    isQualityBad: false,
    /** The system waits until the user approves the helper. */
    needsApproval: false,

    /** The newest calls, oldest first, without the handshakes. */
    calls,
    record(call: RecordedCall) {
      calls.push(call)
      if (calls.length > MAX_CALLS) calls.shift()
    },

    fail(method: string, fault: Fault, times = 1) {
      faults.set(method, { fault, left: times })
    },
    recover: (method: string) => faults.delete(method),
    takeFault(method: string): Fault | null {
      const planned = faults.get(method)
      if (!planned) return null
      planned.left -= 1
      if (planned.left <= 0) faults.delete(method)
      return planned.fault
    },
  }
}
