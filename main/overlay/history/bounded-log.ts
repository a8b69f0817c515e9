/** Keeps the entries of the last half hour, but never more than `cap`. */
export class BoundedLog<Entry extends { monotonic_ms: number }> {
  static readonly RETENTION_MS = 1_800_000
  private entries: Entry[] = []

  constructor(readonly cap: number) {}

  /** Adds an entry. Returns how many old entries were dropped because of `cap`. */
  push(entry: Entry): number {
    this.prune(entry.monotonic_ms)
    this.entries.push(entry)
    if (this.entries.length <= this.cap) return 0
    this.entries.shift()
    return 1
  }

  prune(now: number) {
    const kept = this.entries.findIndex((entry) => now - entry.monotonic_ms <= BoundedLog.RETENTION_MS)
    if (kept !== 0) this.entries.splice(0, kept < 0 ? this.entries.length : kept)
  }

  list(): readonly Entry[] {
    return this.entries
  }
}
