import type { PiniaColadaPlugin, UseQueryEntry } from '@pinia/colada'
import { isAbort } from '@vostrala/obs'
import { toValue } from 'vue'
import { accountEpoch } from './account-epoch'
import { useFeedback } from './feedback-store'
import { isGone } from './retry-rules'
import { isOnScreen, isWanted } from './wanted'

/** What the cache and its plugins leave undone when a fetch fails or its view goes. Runs after the retry plugin. */
export const entryRules: PiniaColadaPlugin = ({ queryCache }) => {
  /** What each entry held when its fetch failed. */
  const held = new WeakMap<object, unknown>()

  const askAllViews = new WeakSet<object>()

  queryCache.$onAction(({ name, args, after, onError }) => {
    if (name === 'ensure') {
      // The cache asks the view that came last whether an entry is to be fetched; the others may want it too.
      after((entry) => {
        const { options } = entry as UseQueryEntry
        const own = options?.enabled
        if (!options || (typeof own === 'function' && askAllViews.has(own))) return
        options.enabled = () => isWanted(entry.key) ?? toValue(own) === true
        askAllViews.add(options.enabled)
      })
    }
    if (name === 'setEntryState') {
      const [entry, state] = args
      if (state.status === 'error') held.set(entry, state.data)
      else useFeedback().settled(entry)
    }
    if (name === 'fetch') {
      const [entry] = args
      const { when, placeholderData } = entry
      onError((error) => {
        if (entry.ext.isRetrying.value) {
          // A failure is no fresh answer: a view that comes back while the retry waits must fetch again.
          entry.when = when
          entry.placeholderData = placeholderData
          // The retry plugin puts back what was there when the fetch began, without what was pushed since.
          const data = held.get(entry)
          const state = entry.state.value
          if (data !== state.data) entry.state.value = { ...state, data } as typeof state
          return
        }
        const { data } = entry.state.value
        if (entry.key[1] !== accountEpoch.value || data === undefined || isAbort(error)) return
        if (isGone(error)) entry.state.value = { status: 'error', data: undefined, error }
        else if (entry.active && isOnScreen(entry.key))
          useFeedback().refreshFailed(entry, error, () => queryCache.fetch(entry))
      })
    }
    if (name === 'track') {
      const [entry] = args
      // A view that comes back to fresh data fetches nothing, and only a fetch would start the refetching again.
      after(() => {
        if (entry.options?.autoRefetch) queryCache.ensure(entry.options, entry)
      })
    }
    if (name === 'untrack') {
      const [entry] = args
      after(() => {
        // There is nothing to show yet. Whoever opens the view again must not wait for a load that may hang.
        if (!entry.active && entry.state.value.data === undefined) queryCache.cancel(entry)
        if (!entry.active || !isOnScreen(entry.key)) useFeedback().settled(entry)
      })
    }
  })
}
