import { BRIEF, ONCE, PATIENT, type Patience } from './locked-files'
import { writeFileAtomicSync, writeTextAtomic } from './write-json'

const LONGEST_DELAY = 60_000

interface Deps {
  file: () => string
  /** What the file shall hold from now on. Throws while that can't be told, as when it needs a file that is locked. */
  text: (patience: Patience) => string
  /** How long a change waits for others, in milliseconds. */
  delay: number
  /** What the log says when the writing begins to fail. */
  failure: string
}

export type Saver = ReturnType<typeof createSaver>

/**
 * Decides when a record is written. A change counts as unwritten until a write succeeds, and is tried until then. Only
 * `flush` makes the client wait for the disk.
 */
export function createSaver({ file, text, delay, failure }: Deps) {
  let isDirty = false
  /** The write that is under way, unless a flush has overtaken it. */
  let current: symbol | null = null
  /** Asked for during a write: what changes until its end is written in one go after it. */
  let isNextDue = false
  let failures = 0
  let timer: NodeJS.Timeout | undefined

  // Later changes don't move the timer, or a busy record would never reach the disk.
  function schedule() {
    timer ??= setTimeout(() => void save(), Math.min(delay * 2 ** failures, LONGEST_DELAY)).unref()
  }

  function cancelTimer() {
    clearTimeout(timer)
    timer = undefined
  }

  function fail(error: unknown) {
    isDirty = true
    if (failures === 0) console.warn(failure, error)
    schedule()
    failures++
  }

  async function save() {
    cancelTimer()
    isNextDue = current !== null
    if (current || !isDirty) return
    const own = (current = Symbol('write'))
    isDirty = false
    try {
      await writeTextAtomic(file(), text(ONCE))
      failures = 0
    } catch (error) {
      fail(error)
    }
    if (current !== own) return
    current = null
    if (isNextDue) void save()
  }

  function flush(patience: Patience) {
    cancelTimer()
    if (!isDirty && !current) return
    try {
      writeFileAtomicSync(file(), text(patience), patience)
      current = null
      isDirty = false
      failures = 0
    } catch (error) {
      fail(error)
    }
  }

  return {
    saveNow() {
      isDirty = true
      void save()
    },
    saveSoon() {
      isDirty = true
      schedule()
    },
    /** Doesn't let what is unwritten wait for others. */
    savePending: () => void save(),
    /** Writes what is unwritten before it returns: for the way out, when the process may end next. */
    flush: () => flush(BRIEF),
    /** The same, and waits longer for a file that somebody holds. */
    flushPatiently: () => flush(PATIENT),
    /** The record is given up. */
    forget() {
      cancelTimer()
      isDirty = false
    },
  }
}
