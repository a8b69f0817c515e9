import { getCurrentScope, onScopeDispose } from 'vue'
import { accountSignal } from './account-epoch'

export interface Latest {
  /** Begins a new run and ends the previous one. The signal is aborted when the run's answer is no longer wanted. */
  begin: () => AbortSignal
  /** Ends the present run. */
  end: () => void
}

/**
 * For work where only the newest run counts. After each `await`, a run checks whether its signal is aborted. This
 * happens when a newer run begins, when the account changes, or when the scope that called `useLatest` ends. Work that
 * belongs to something other than a scope, such as a room, must call `end` when the room is gone.
 */
export function useLatest(): Latest {
  let run = new AbortController()
  const end = () => run.abort()
  if (getCurrentScope()) onScopeDispose(end)
  return {
    begin() {
      end()
      run = new AbortController()
      return AbortSignal.any([run.signal, accountSignal()])
    },
    end,
  }
}
