import type { PiniaColadaPlugin, UseQueryEntry } from '@pinia/colada'
import { isAbort } from '@vostrala/obs'
import { toValue } from 'vue'
import { accountEpoch } from './account-epoch'
import { useFeedback } from './feedback-store'
import { isGone } from './retry-rules'
import { isOnScreen, isWanted } from './wanted'

/** Corrects how the cache and its plugins treat failed fetches and closed views. Must run after the retry plugin. */
export const entryRules: PiniaColadaPlugin = ({ queryCache }) => {
  /** The data that each entry had when its fetch failed. */
  const held = new WeakMap<object, unknown>()

  const askAllViews = new WeakSet<object>()

  queryCache.$onAction(({ name, args, after, onError }) => {
    if (name === 'ensure') {
      // Asks all views of an entry whether to fetch it. The cache itself only asks the view that used the entry last.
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
          // Restores the data's time. The failure has set it to now, so a view opened before the retry wouldn't fetch.
          entry.when = when
          entry.placeholderData = placeholderData
          // Uses `held`, because the retry plugin has restored older data, without the changes pushed during the fetch.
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
      // Without `ensure`, a view that returns to fresh data wouldn't restart the automatic refetching.
      after(() => {
        if (entry.options?.autoRefetch) queryCache.ensure(entry.options, entry)
      })
    }
    if (name === 'untrack') {
      const [entry] = args
      after(() => {
        // Cancels the first fetch once no view needs it: it may hang, and the next view would only wait for it, too.
        if (!entry.active && entry.state.value.data === undefined) queryCache.cancel(entry)
        if (!entry.active || !isOnScreen(entry.key)) useFeedback().settled(entry)
      })
    }
  })
}
