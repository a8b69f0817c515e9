import { isRetryableError } from '../model'
import type { ListLoads } from './list-loads'
import type { ChatState } from './state'
import type { Unread } from './unread'

/** A lost read mark is sent again after this time. Nothing else would do so, because the message is already read. */
const RESEND_MS = 30_000

/** Marks messages as read. This client shows them as read at once, and keeps the mark until the server has it. */
export function createReading(state: ChatState, unread: Unread, loads: ListLoads) {
  const { pendingReads, rowOf } = state
  let resend: ReturnType<typeof setTimeout> | undefined
  state.onReset(() => clearTimeout(resend))

  function applyRead(id: number, seq: number) {
    state.track(id, id === state.lastRegistered ? 'touched' : 'advanced')
    const row = rowOf(id)
    if (!row || seq <= row.last_read_seq) return
    // If some of the read messages aren't in memory, the new number of unread messages is only a guess.
    const guessed =
      seq < row.last_seq && row.unread > 0 && unread.passedBy(row, seq).length < seq - row.last_read_seq
    Object.assign(row, unread.readUpTo(row, seq))
    state.commit()
    if (row.kind === 'club_service' && (guessed || loads.isRefreshing(id))) void loads.refresh(id)
  }

  async function sendMark(id: number): Promise<void> {
    const mark = pendingReads.get(id)
    if (mark === undefined) return
    const isCurrent = state.begin()
    try {
      await state.transport().read(id, mark)
    } catch (error) {
      if (isCurrent() && isRetryableError(error)) {
        clearTimeout(resend)
        resend = setTimeout(resendMarks, RESEND_MS)
      }
      throw error
    }
    if (!isCurrent() || pendingReads.get(id) !== mark) return
    state.track(id, 'advanced')
    pendingReads.delete(id)
  }

  async function markRead(id: number): Promise<void> {
    const row = rowOf(id)
    if (!row) return
    if (row.unread > 0) {
      const mark = Math.max(pendingReads.get(id) ?? 0, row.last_seq)
      pendingReads.set(id, mark)
      applyRead(id, mark)
    }
    await sendMark(id)
  }

  /**
   * Sends the marks again as they were set, because the user hasn't seen the messages that have arrived since. Marks of
   * conversations that have gone from the list are skipped: the server would refuse them.
   */
  const resendMarks = () => Promise.allSettled([...pendingReads.keys()].filter(rowOf).map(sendMark))

  return { applyRead, markRead, resendMarks }
}
