import { useQuery, type UseQueryOptions, type UseQueryReturn } from '@pinia/colada'
import { isAbort } from '@vostrala/obs'
import {
  computed,
  getCurrentScope,
  toValue,
  watch,
  type ComputedRef,
  type MaybeRefOrGetter,
  type WritableComputedRef,
} from 'vue'
import { accountEpoch } from './account-epoch'
import { useAccount } from './account-store'
import { queryCache } from './cache'
import { outsideComponent } from './outside-component'
import {
  accountKey,
  paramsOf,
  type AccountKey,
  type ResourceName,
  type ResourceParam,
} from './resource-names'
import { retryAtOf, retryDelay } from './retry-rules'

type ResourceQuery<T> = (context: { signal: AbortSignal }) => Promise<T>
// The empty tuple makes the compiler read a caller's list as a tuple.
type Params = readonly ResourceParam[] | []
type ResourceOptions<T> = Partial<
  Omit<UseQueryOptions<T>, 'key' | 'query' | 'enabled' | 'placeholderData' | 'initialData'>
>

export interface Resource<T, F = T> extends Omit<UseQueryReturn<T>, 'data'> {
  /** The server's answer, else the fallback. */
  data: ComputedRef<T | F>
  /** No answer yet. */
  loading: ComputedRef<boolean>
  /** Why there is nothing to show; empty while there is. */
  errorText: ComputedRef<string>
}

/** Lists that keep the previous page or filter on screen while the next one loads. */
const keepsPrevious: readonly ResourceName[] = ['rooms', 'leaderboard', 'help-search']

/**
 * Server data of the signed-in account, loaded and kept fresh while the calling view lives. Where `params` can change,
 * the query takes them from its context: another view that shows the same entry may refresh it by this query when
 * this view has moved on.
 */
export function useResource<T, F = T, P extends Params = Params>(
  name: ResourceName,
  params: MaybeRefOrGetter<P>,
  query: (context: { signal: AbortSignal; params: P }) => Promise<T>,
  fallback: () => F,
  enabled: MaybeRefOrGetter<boolean> = true,
  options: ResourceOptions<T> = {},
): Resource<T, F> {
  const account = useAccount()
  let retryAt = 0

  const resource = outsideComponent(() =>
    useQuery<T>({
      retry: { delay: (retries) => Math.max(retryAt - Date.now(), retryDelay(retries)) },
      ...options,
      key: () => accountKey(name, toValue(params)),
      query: async ({ signal, entry }) => {
        retryAt = 0
        try {
          return await query({ signal, params: paramsOf(entry.key as AccountKey) as unknown as P })
        } catch (error) {
          retryAt = retryAtOf(error)
          throw error
        }
      },
      enabled: () => account.currentUser !== null && toValue(enabled),
      placeholderData: (previous, entry) =>
        keepsPrevious.includes(name) && entry?.key[1] === accountEpoch.value ? previous : undefined,
    }),
  )

  const loaded = resource.data
  return {
    ...resource,
    data: computed(() => loaded.value ?? fallback()),
    loading: computed(
      () => resource.isPending.value || (loaded.value === undefined && resource.isRetrying.value),
    ),
    errorText: computed(() => {
      const error: unknown = resource.error.value
      if (loaded.value !== undefined || !error) return ''
      return (error instanceof Error && error.message) || '加载失败'
    }),
  }
}

/** Reads and writes the cached answer of a resource; writing asks nobody. */
export function cachedRef<T>(
  name: ResourceName,
  fallback: () => T,
  params: MaybeRefOrGetter<Params> = [],
): WritableComputedRef<T> {
  const key = () => accountKey(name, toValue(params))
  return computed({
    get: () => queryCache().getQueryData<T>(key()) ?? fallback(),
    set: (data) => queryCache().setQueryData(key(), data),
  })
}

/**
 * Keeps the cached answer for as long as the calling scope lives, without fetching it. A `cachedRef` alone doesn't:
 * the cache drops what has not been written for half an hour.
 */
export function holdResource(name: ResourceName, params: MaybeRefOrGetter<Params> = []): void {
  const holder = getCurrentScope()
  const answered = () => {
    const entry = queryCache().get(accountKey(name, toValue(params)))
    // Letting go of an entry would abort its first fetch.
    return entry?.state.value.status === 'pending' ? undefined : entry
  }
  watch(
    answered,
    (entry, _before, onCleanup) => {
      if (!entry) return
      queryCache().track(entry, holder)
      onCleanup(() => queryCache().untrack(entry, holder))
    },
    { immediate: true },
  )
}

/** Asks once, without retries; unless forced, an answer that is still fresh serves. */
export async function fetchResource<T>(
  name: ResourceName,
  query: ResourceQuery<T>,
  force = false,
  params: Params = [],
): Promise<T> {
  const cache = queryCache()
  const epoch = accountEpoch.value
  const key = accountKey(name, params)
  const shown = cache.get<T>(key)
  // A view that shows the entry keeps its own way of fetching it.
  const entry = shown?.active && shown.options ? shown : cache.ensure<T>({ key, query, retry: 0 })
  let call = force ? cache.fetch(entry) : cache.refresh(entry)
  for (;;) {
    const asked = entry.pending
    try {
      const { data } = await call
      // A query that takes no signal runs to its end although a newer fetch has replaced it; the newer one answers.
      if (entry.pending && entry.pending !== asked) call = entry.pending.refreshCall
      else if (data !== undefined && epoch === accountEpoch.value) return data
      else throw new Error('请求已取消')
    } catch (error) {
      if (epoch !== accountEpoch.value) throw new Error('请求已取消', { cause: error })
      // The cache forgets only what it gave up itself: then a newer fetch answers for this one.
      if (!isAbort(error) || entry.state.value.error === error) throw error
      call = cache.refresh(entry)
    }
  }
}
