import type { UseQueryEntry } from '@pinia/colada'
import { accountKey, queryCache, type ChangeDomain, type ResourceName } from '../data'

/** A view that doesn't know its id yet leaves an entry behind for which there is nothing to ask. */
const wasAsked = ({ active, pending, state }: UseQueryEntry) =>
  active || pending !== null || state.value.status !== 'pending'

/** Makes every cached answer of the named resources stale and asks for them again, shown or not. */
export function invalidateResources(names: readonly ChangeDomain[]): void {
  for (const name of names) {
    queryCache()
      .invalidateQueries({ key: accountKey(name as ResourceName), predicate: wasAsked }, 'all')
      .catch(() => {})
  }
}

/**
 * An operation that changes something on the server. After it has succeeded the resources it made stale are
 * fetched again in the background; `after` may do more, and its failure doesn't undo the success.
 */
export function defineMutation<Args extends unknown[], Result>(mutation: {
  send: (...args: Args) => Promise<Result>
  invalidates: readonly ChangeDomain[] | ((result: Result, ...args: Args) => readonly ChangeDomain[])
  after?: (result: Result, ...args: Args) => unknown
}): (...args: Args) => Promise<Result> {
  const { send, invalidates, after } = mutation
  return async (...args) => {
    const result = await send(...args)
    invalidateResources(typeof invalidates === 'function' ? invalidates(result, ...args) : invalidates)
    try {
      await after?.(result, ...args)
    } catch {
      // The change itself has happened.
    }
    return result
  }
}
