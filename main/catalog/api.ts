import { createContentApi } from '@vostrala/api/content'
import type { Fetch } from './media'

const TIME_LIMIT = 8_000

/** Requests the platform's public lists. No credentials are needed, so none are sent. */
export function createCatalogApi({ base, fetch }: { base: () => string; fetch: Fetch }) {
  return createContentApi(async ({ path, query }) => {
    const response = await fetch(`${base()}${path}?${new URLSearchParams({ ...query })}`, {
      headers: { Accept: 'application/json' },
      credentials: 'omit',
      cache: 'no-store',
      signal: AbortSignal.timeout(TIME_LIMIT),
    })
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    return response.json()
  })
}
