import { getCurrentScope, onScopeDispose } from 'vue'
import { accountSignal } from './account-epoch'

export interface Latest {
  /** Begins a new run, which ends the one before. Its signal is aborted as soon as nobody wants its answer any more. */
  begin: () => AbortSignal
  /** Ends the present run. */
  end: () => void
}

/**
 * For work of which only the newest run counts. After each `await` the run asks its own signal whether it is still
 * wanted: it isn't after a newer run has begun, once the account has gone, or when the scope that called this ends.
 * What belongs to something else than a scope, such as a room, calls `end` when that goes.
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
