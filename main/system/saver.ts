import { BRIEF, ONCE, PATIENT, type Patience } from './locked-files'
import { writeFileAtomicSync, writeTextAtomic } from './write-json'

const LONGEST_DELAY = 60_000

interface Deps {
  file: () => string
  /** Returns the file's new content. Throws if it can't be made yet, for example because it needs a locked file. */
  text: (patience: Patience) => string
  /** How long a change waits for further changes before they are written together, in milliseconds. */
  delay: number
  /** The log message for a failed write. If the next tries fail too, they aren't logged. */
  failure: string
}

export type Saver = ReturnType<typeof createSaver>

/**
 * Decides when a record is written to its file. A change counts as unwritten until a write succeeds, and failed writes
 * are repeated. Only `flush` and `flushPatiently` make the client wait for the disk.
 */
export function createSaver({ file, text, delay, failure }: Deps) {
  let isDirty = false
  /** The running write. Null if there is none, or if `flush` has written something newer in the meantime. */
  let current: symbol | null = null
  /** True if a write is requested while another one runs. It follows the running one, with all changes until then. */
  let isNextDue = false
  let failures = 0
  let timer: NodeJS.Timeout | undefined

  // Later changes don't restart the timer. Otherwise a record that changes all the time would never be written.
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
    /** Writes unwritten changes now, without waiting for further ones. */
    savePending: () => void save(),
    /** Writes unwritten changes before it returns. Used at quit, when the process may end right afterwards. */
    flush: () => flush(BRIEF),
    /** Like `flush`, but waits longer for a file that another program has locked. */
    flushPatiently: () => flush(PATIENT),
    /** Drops unwritten changes. Called when the record isn't needed any more. */
    forget() {
      cancelTimer()
      isDirty = false
    },
  }
}
