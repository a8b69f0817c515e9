import { isRetryableError } from '../model'
import type { ListLoads } from './list-loads'
import type { ChatState } from './state'
import type { Unread } from './unread'

/** After so long a mark that got lost is sent again. Nobody else would: its message is read, and no other may come. */
const RESEND_MS = 30_000

/** A read counts here at once, and its mark is kept until the server has it. */
export function createReading(state: ChatState, unread: Unread, loads: ListLoads) {
  const { pendingReads, rowOf } = state
  let resend: ReturnType<typeof setTimeout> | undefined
  state.onReset(() => clearTimeout(resend))

  function applyRead(id: number, seq: number) {
    state.track(id, id === state.lastRegistered ? 'touched' : 'advanced')
    const row = rowOf(id)
    if (!row || seq <= row.last_read_seq) return
    // Which of the read messages had counted can only be told from those in memory.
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
   * Each mark as it is: what has arrived since it was set, nobody has seen. The server refuses those of conversations
   * that have gone.
   */
  const resendMarks = () => Promise.allSettled([...pendingReads.keys()].filter(rowOf).map(sendMark))

  return { applyRead, markRead, resendMarks }
}
