import { computed, ref, shallowRef } from 'vue'
import { accountEpoch, onAccountReset } from '../data'
import { isOutcomeUnknown, showTruth } from './outcome'

interface FieldEdit {
  /** The version of the latest edit. When an older edit settles later, it doesn't change the field. */
  version: number
  inFlight: number
  /** The value that the field gets back if the latest edit fails. */
  confirmed: unknown
  /** Settles with the latest edit. */
  settled: Promise<unknown>
}

/**
 * Edits a record of the account. The record shows the new values at once, and the edits of a field are sent one after
 * another. A failed edit restores exactly those fields that no newer edit has changed.
 */
export function optimisticPatch<T extends object>(options: {
  record: {
    get: () => T
    /** Must also change the answers of reads that are still running, because these may be older than the edit. */
    change: (fields: Partial<T>) => void
    /** Reloads the record from the server. */
    reload: () => Promise<unknown>
  }
  send: (fields: Partial<T>) => Promise<T>
}) {
  const { record, send } = options
  const edits = new Map<string, FieldEdit>()
  const running = ref(0)
  const error = shallowRef<unknown>(null)
  let version = 0

  onAccountReset(() => {
    edits.clear()
    running.value = 0
    error.value = null
  })

  async function mutateAsync(fields: Partial<T>): Promise<T> {
    const epoch = accountEpoch.value
    const before = record.get() as Record<string, unknown>
    const mine = ++version
    const touched = Object.keys(fields).map((name) => {
      const edit = edits.get(name) ?? {
        version: mine,
        inFlight: 0,
        confirmed: undefined,
        settled: Promise.resolve(),
      }
      if (edit.inFlight === 0) edit.confirmed = before[name]
      edit.inFlight += 1
      edit.version = mine
      edits.set(name, edit)
      return [name, edit] as const
    })
    record.change(fields)
    running.value += 1
    error.value = null

    // Waits only for edits of the same fields: hiding one's presence must not wait for a slow edit of something else.
    const request = Promise.all(touched.map(([, { settled }]) => settled)).then(() => {
      if (epoch !== accountEpoch.value) throw new Error('账号已切换')
      return send(fields)
    })
    for (const [, edit] of touched) edit.settled = request.catch(() => {})

    let stored: Record<string, unknown> | undefined
    try {
      const reply = await request
      stored = reply as Record<string, unknown>
      return reply
    } catch (failure) {
      if (epoch === accountEpoch.value) error.value = failure
      throw failure
    } finally {
      if (epoch === accountEpoch.value) {
        running.value -= 1
        const settled: Record<string, unknown> = {}
        for (const [name, edit] of touched) {
          edit.inFlight -= 1
          if (stored) edit.confirmed = stored[name]
          if (edit.version === mine) settled[name] = edit.confirmed
        }
        record.change(settled as Partial<T>)
        if (isOutcomeUnknown(error.value)) void showTruth(record.reload)
      }
    }
  }

  return { mutateAsync, isLoading: computed(() => running.value > 0), error }
}
