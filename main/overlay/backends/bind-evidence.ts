const TAIL_LINES = 60
const FRESH_MS = 30_000

const bindFailure = /bind addr fail.*10049/
const connectionTimeout =
  /connect timeout|handshake timeout|reconn_tasks done,\s*reconn result:\s*some\(err\(tunnelerror\(/

/**
 * On some Windows machines, the core can't bind its connections to the network device and never reaches a peer. Its log
 * then shows a failed bind and a timeout within a short time. Each of them alone also happens on healthy machines.
 */
export class BindEvidence {
  private evidencePid = 0
  private previousTail = new Set<string>()
  private bindFailureAt: number | null = null
  private connectionTimeoutAt: number | null = null

  observe(pid: number, tail: string[], now: number) {
    if (pid !== this.evidencePid) {
      this.clear()
      this.evidencePid = pid
    }
    const recent = tail.slice(-TAIL_LINES)
    const fresh = recent
      .filter((line) => !this.previousTail.has(line))
      .join('\n')
      .toLowerCase()
    this.previousTail = new Set(recent)
    if (bindFailure.test(fresh)) this.bindFailureAt = now
    if (connectionTimeout.test(fresh)) this.connectionTimeoutAt = now
  }

  isConclusive(now: number): boolean {
    return [this.bindFailureAt, this.connectionTimeoutAt].every((at) => at !== null && now - at <= FRESH_MS)
  }

  /** Called when a peer has been reached. Drops the evidence, because this machine doesn't have the problem. */
  refute() {
    this.bindFailureAt = null
    this.connectionTimeoutAt = null
  }

  clear() {
    this.refute()
    this.evidencePid = 0
    this.previousTail.clear()
  }
}
