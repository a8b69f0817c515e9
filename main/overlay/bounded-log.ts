/** Entries of the last half hour, and never more than the cap; says how many the cap cost. */
export class BoundedLog<Entry extends { monotonic_ms: number }> {
  static readonly RETENTION_MS = 1_800_000
  private entries: Entry[] = []
  dropped = 0

  constructor(readonly cap: number) {}

  push(entry: Entry) {
    this.prune(entry.monotonic_ms)
    this.entries.push(entry)
    if (this.entries.length <= this.cap) return
    this.entries.shift()
    this.dropped += 1
  }

  prune(now: number) {
    const kept = this.entries.findIndex((entry) => now - entry.monotonic_ms <= BoundedLog.RETENTION_MS)
    if (kept !== 0) this.entries.splice(0, kept < 0 ? this.entries.length : kept)
  }

  list(): readonly Entry[] {
    return this.entries
  }
}
