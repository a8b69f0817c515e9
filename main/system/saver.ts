import { BRIEF, PATIENT, type Patience } from './locked-files'

const LONGEST_DELAY = 60_000

interface Deps {
  /** How long a change waits for others, in milliseconds. */
  delay: number
  /** Writes what is held now, or throws. */
  write: (patience: Patience) => void
  /** What the log says when that begins to fail. */
  failure: string
}

/** Decides when a record is written. A change counts as unwritten until a write succeeds, and is tried until then. */
export function createSaver({ delay, write, failure }: Deps) {
  let isDirty = false
  let failures = 0
  let timer: NodeJS.Timeout | undefined

  // Later changes don't move the timer, or a busy record would never reach the disk.
  function schedule() {
    timer ??= setTimeout(() => save(BRIEF), Math.min(delay * 2 ** failures, LONGEST_DELAY)).unref()
  }

  function save(patience: Patience) {
    clearTimeout(timer)
    timer = undefined
    if (!isDirty) return
    try {
      write(patience)
      isDirty = false
      failures = 0
    } catch (error) {
      if (failures === 0) console.warn(failure, error)
      schedule()
      failures++
    }
  }

  return {
    saveNow() {
      isDirty = true
      save(BRIEF)
    },
    saveSoon() {
      isDirty = true
      schedule()
    },
    /** Writes what is unwritten before it returns. */
    flush: () => save(BRIEF),
    /** The same where the process may end next: it waits longer for a file that somebody holds. */
    flushPatiently: () => save(PATIENT),
  }
}
