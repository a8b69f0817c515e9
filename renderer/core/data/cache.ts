import { PiniaColada, useQueryCache, type QueryCache } from '@pinia/colada'
import { PiniaColadaAutoRefetch } from '@pinia/colada-plugin-auto-refetch'
import { PiniaColadaDelay } from '@pinia/colada-plugin-delay'
import { PiniaColadaRetry } from '@pinia/colada-plugin-retry'
import type { App } from 'vue'
import { onTokenChange } from '../request'
import { raiseAccountEpoch, runAccountResets } from './account-epoch'
import { entryRules } from './entry-rules'
import { retryDelay, shouldRetry } from './retry-rules'
import { storeContainer } from './store-container'

let installed = false

/** Gives the application the store container and the query cache. */
export function installDataLayer(app: App): void {
  app.use(storeContainer)
  app.use(PiniaColada, {
    pinia: storeContainer,
    queryOptions: {
      staleTime: 30_000,
      gcTime: 1_800_000,
      refetchOnWindowFocus: false,
      refetchOnReconnect: true,
    },
    // The cache and its plugins outlive an application. A second set of plugins would retry every request twice.
    plugins: installed
      ? []
      : [
          PiniaColadaRetry({ retry: shouldRetry, delay: retryDelay }),
          PiniaColadaDelay({ delay: 200 }),
          PiniaColadaAutoRefetch(),
          entryRules,
        ],
  })
  installed = true
}

/** The cache itself, for callers that work on entries directly. */
export const queryCache = (): QueryCache => useQueryCache(storeContainer)

/** Drops everything that belongs to the account that was signed in until now. */
export function resetAccountData(): void {
  raiseAccountEpoch()
  if (installed) {
    const queries = queryCache()
    queries.cancelQueries()
    for (const entry of queries.getEntries()) if (entry.key[0] !== 'features') queries.remove(entry)
  }
  runAccountResets()
}

onTokenChange(resetAccountData)
