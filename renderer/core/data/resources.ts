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
import { failureText } from '../failure-text'
import { accountEpoch } from './account-epoch'
import { useAccount } from './account-store'
import { queryCache } from './cache'
import { outsideComponent } from './outside-component'
import { accountKey, paramsOf, type ResourceName, type ResourceParam } from './resource-names'
import { retryAtOf, retryDelay } from './retry-rules'
import { unlessAborted } from './waits'
import { noteView } from './wanted'
import { changeEntries, putEntry, readEntry } from './write'

type Params = readonly ResourceParam[]

interface Definition<P extends Params, T, E> {
  /** Requests the data from the server. Depends only on `params`, so that an entry's data always matches its key. */
  load: (params: P, signal: AbortSignal) => Promise<T>
  /** What views show until the first answer is there. */
  empty: () => E
}

export const resource = <T, E = null, P extends Params = []>(
  load: Definition<P, T, E>['load'],
  empty: () => E = () => null as E,
): Definition<P, T, E> => ({ load, empty })

type Table = Partial<Record<ResourceName, Definition<never, unknown, unknown>>>
type ParamsOf<D> = D extends Definition<infer P, unknown, unknown> ? P : never
type DataOf<D> = D extends Definition<never, infer T, unknown> ? T : never
type EmptyOf<D> = D extends Definition<never, unknown, infer E> ? E : never

interface ResourceOptions extends Partial<
  Pick<UseQueryOptions, 'staleTime' | 'gcTime' | 'refetchOnReconnect' | 'autoRefetch'>
> {
  /** While this is false, the view requests nothing. */
  enabled?: MaybeRefOrGetter<boolean>
  /** The view doesn't show the data on screen, so the user isn't told when a refresh fails. */
  quiet?: boolean
}

export interface Resource<T, E = T> extends Omit<UseQueryReturn<T>, 'data'> {
  /** The server's answer, or the resource's `empty` value until there is one. */
  data: ComputedRef<T | E>
  /** True until the current parameters are answered. `data` may still hold the answer for the previous ones. */
  loading: ComputedRef<boolean>
  /** Why there is no data to show. Empty if there is data. */
  errorText: ComputedRef<string>
}

/** Lists that keep the previous page or filter on screen while the next one loads. */
const keepsPrevious: readonly ResourceName[] = [
  'rooms',
  'rooms/recent',
  'leaderboard',
  'announcements',
  'help-search',
]

/** The functions by which the page reads and writes the server data that the table defines. */
export function createResources<Defined extends Table>(table: Defined) {
  type Name = keyof Defined & ResourceName
  const definitionOf = (name: Name) => table[name] as unknown as Definition<Params, unknown, unknown>

  /** Reads the parameters from the entry's key, because the view whose query runs may have changed its own since. */
  function ask<N extends Name>(name: N, { signal, entry }: Parameters<UseQueryOptions['query']>[0]) {
    const params = paramsOf(name, entry.key)
    // Many `load` functions ignore the signal. Callers that share an aborted load must not keep waiting for it.
    const load = () => unlessAborted(definitionOf(name).load(params, signal), signal)
    return readEntry(entry, load) as Promise<DataOf<Defined[N]>>
  }

  /** Server data of the signed-in account, loaded and kept fresh while the calling view lives. */
  function useResource<N extends Name>(
    name: N,
    params: MaybeRefOrGetter<ParamsOf<Defined[N]>>,
    { enabled = true, quiet = false, ...options }: ResourceOptions = {},
  ): Resource<DataOf<Defined[N]>, EmptyOf<Defined[N]>> {
    type Data = DataOf<Defined[N]>
    const account = useAccount()
    let retryAt = 0

    const key = () => accountKey(name, toValue(params))
    const wants = () => account.currentUser !== null && toValue(enabled)
    noteView(key, { wants, quiet })
    const asked = outsideComponent(() =>
      useQuery<Data>({
        retry: { delay: (retries) => Math.max(retryAt - Date.now(), retryDelay(retries)) },
        ...options,
        key,
        query: async (context) => {
          retryAt = 0
          try {
            return await ask(name, context)
          } catch (error) {
            retryAt = retryAtOf(error)
            throw error
          }
        },
        enabled: wants,
        placeholderData: (previous, entry) =>
          keepsPrevious.includes(name) && entry?.key[1] === accountEpoch.value ? previous : undefined,
      }),
    )

    const loaded = asked.data
    return {
      ...asked,
      data: computed(() => loaded.value ?? (definitionOf(name).empty() as EmptyOf<Defined[N]>)),
      loading: computed(
        () =>
          asked.isPending.value ||
          asked.isPlaceholderData.value ||
          (loaded.value === undefined && asked.isRetrying.value),
      ),
      errorText: computed(() => {
        const error: unknown = asked.error.value
        if (loaded.value !== undefined || !error) return ''
        return failureText(error, '加载失败')
      }),
    }
  }

  /** A ref to the cached answer that sends no request. A complete record from the server may be assigned to it. */
  function cachedRef<N extends Name>(
    name: N,
    params: MaybeRefOrGetter<ParamsOf<Defined[N]>>,
  ): WritableComputedRef<DataOf<Defined[N]> | EmptyOf<Defined[N]>, DataOf<Defined[N]>> {
    return computed({
      get: () =>
        queryCache().getQueryData<DataOf<Defined[N]>>(accountKey(name, toValue(params))) ??
        (definitionOf(name).empty() as EmptyOf<Defined[N]>),
      set: (data) => putEntry(name, toValue(params), data),
    })
  }

  /** Applies a partial change, such as one from a push, to all cached answers whose parameters begin with `params`. */
  function changeResource<N extends Name>(
    name: N,
    params: Partial<ParamsOf<Defined[N]>> & Params,
    change: (data: DataOf<Defined[N]>) => DataOf<Defined[N]>,
  ): void {
    changeEntries(name, params, change as (data: unknown) => unknown)
  }

  /**
   * Keeps the cached answer until the calling scope ends, without fetching it. A `cachedRef` alone isn't enough: the
   * cache drops an unused answer half an hour after it was last written.
   */
  function holdResource<N extends Name>(name: N, params: MaybeRefOrGetter<ParamsOf<Defined[N]>>): void {
    const holder = getCurrentScope()
    const answered = () => {
      const entry = queryCache().get(accountKey(name, toValue(params)))
      // A pending entry isn't tracked, because `untrack` would abort its first fetch.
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

  /** Fetches the answer once, without retries. A cached answer that is still fresh is enough, unless `force` is set. */
  async function fetchResource<N extends Name>(
    name: N,
    params: ParamsOf<Defined[N]>,
    { force = false } = {},
  ): Promise<DataOf<Defined[N]>> {
    const cache = queryCache()
    const epoch = accountEpoch.value
    const key = accountKey(name, params)
    const shown = cache.get<DataOf<Defined[N]>>(key)
    // Uses the entry of a view as it is: `ensure` would replace the view's own retry rules.
    const entry =
      shown?.active && shown.options
        ? shown
        : cache.ensure<DataOf<Defined[N]>>({ key, query: (context) => ask(name, context), retry: 0 })
    let call = force ? cache.fetch(entry) : cache.refresh(entry)
    for (;;) {
      try {
        const { data } = await call
        if (data !== undefined && epoch === accountEpoch.value) return data
        throw new Error('请求已取消')
      } catch (error) {
        if (epoch !== accountEpoch.value) throw new Error('请求已取消', { cause: error })
        // If a newer fetch has replaced this one, the entry doesn't store the abort error. Waits for the newer fetch.
        if (!isAbort(error) || entry.state.value.error === error) throw error
        call = cache.refresh(entry)
      }
    }
  }

  return { useResource, cachedRef, changeResource, holdResource, fetchResource }
}
