import type { UseQueryEntry } from '@pinia/colada'
import { ApiError } from '@vostrala/api/error'
import { accountKey, accountSignal, queryCache, type ChangeDomain, type ResourceName } from '../data'
import { accountSwitched, inTime } from '../request'
import { findEffect, isOutcomeUnknown, isRefusal, lookForEffect, showTruth } from './outcome'

/** How long a change waits for the lists that show it. Until then, its button stays disabled. */
const SHOWN_MS = 3000

/** Whether the server has refused the change itself, and not the sign-in (401) or the number of requests (429). */
const isUnwanted = (error: unknown) => isRefusal(error) && ![401, 429].includes(error.status)

/** Whether the entry was ever fetched. A view that doesn't know its id yet leaves an entry that can't be fetched. */
const wasAsked = ({ active, pending, state }: UseQueryEntry) =>
  active || pending !== null || state.value.status !== 'pending'

/**
 * Marks all cached answers of the named resources as stale and fetches them again, even those that no view shows.
 * Resolves when those on screen have their answer, and never rejects.
 */
export async function invalidateResources(names: readonly ChangeDomain[]): Promise<void> {
  const cache = queryCache()
  const shown = names.flatMap((name) => {
    const entries = cache.getEntries({ key: accountKey(name as ResourceName), predicate: wasAsked })
    return entries.flatMap((entry) => {
      const { active } = entry
      const asked = cache.invalidateQueries({ key: entry.key, exact: true }, 'all').catch(() => {})
      return active ? asked : []
    })
  })
  await Promise.all(shown)
}

interface Mutation<Args extends unknown[], Result> {
  send: (...args: Args) => Promise<Result>
  /** The resources that the change makes stale. `result` is undefined if nobody knows whether the change was made. */
  invalidates:
    | readonly ChangeDomain[]
    | ((result: Result | undefined, ...args: Args) => readonly ChangeDomain[])
  /**
   * Looks on the server for a change whose answer got lost. Returns what the answer would have been, or null if the
   * change wasn't made. Every change that must not be sent twice needs this.
   */
  effect?: (...args: Args) => Promise<{ answer: Result } | null>
  after?: (result: Result, ...args: Args) => unknown
}

/** Returns the result of `effect` for a change that has no return value. */
export const happened = (found: boolean): { answer: void } | null => (found ? { answer: undefined } : null)

/**
 * Defines an operation that changes something on the server. After a success, the resources that it has made stale are
 * fetched again, and `after` may do more.
 *
 * If the answer gets lost, `effect` looks for the change first. Only then can the caller learn of a failure and send
 * the change again. In any case, the page is then updated to what the server has.
 */
export function defineMutation<Args extends unknown[], Result>(
  mutation: Mutation<Args, Result>,
): (...args: Args) => Promise<Result> {
  const { send, invalidates, effect, after } = mutation
  const stale = (result: Result | undefined, args: Args) =>
    typeof invalidates === 'function' ? invalidates(result, ...args) : invalidates

  const show = (result: Result | undefined, args: Args) =>
    inTime(invalidateResources(stale(result, args)), SHOWN_MS).catch(() => {})

  /** The account whose last try had an unknown outcome. The next try first looks whether the change was made. */
  let doubted: AbortSignal | undefined
  const mayBeDone = (error: unknown, account: AbortSignal) =>
    isOutcomeUnknown(error) || (error instanceof ApiError && doubted === account)

  /** Returns the lost answer if the server shows that the change was made. Otherwise throws the error. */
  async function recover(args: Args, error: unknown, account: AbortSignal): Promise<Result> {
    const find = isOutcomeUnknown(error) ? findEffect : lookForEffect
    const found = effect && (await find(() => effect(...args)))
    if (account.aborted) throw accountSwitched()
    if (found) return found.answer
    doubted = account
    await showTruth(() => show(undefined, args))
    throw error
  }

  return async (...args) => {
    const account = accountSignal()
    const late = effect && doubted === account && (await lookForEffect(() => effect(...args)))
    if (account.aborted) throw accountSwitched()
    const sent = late ? Promise.resolve(late.answer) : send(...args)
    const result = await sent.catch((error: unknown) => {
      if (mayBeDone(error, account)) return recover(args, error, account)
      // What the page offered may have ended, be full or be taken by now. The page reloads its data to show that.
      if (!account.aborted && isUnwanted(error)) void show(undefined, args)
      throw error
    })
    doubted = undefined
    // The change was made, so this is a success even if a list can't be read or `after` fails.
    await Promise.allSettled([show(result, args), (async () => after?.(result, ...args))()])
    // The caller must not go on in the name of another user.
    if (account.aborted) throw accountSwitched()
    return result
  }
}

/** A request that may be sent twice without harm: after a lost answer it is simply sent again. */
export const repeatable =
  <Args extends unknown[], Result>(send: (...args: Args) => Promise<Result>) =>
  async (...args: Args): Promise<Result> => {
    const account = accountSignal()
    try {
      return await send(...args)
    } catch (error) {
      const again =
        isOutcomeUnknown(error) && (await findEffect(async () => ({ answer: await send(...args) })))
      if (account.aborted) throw accountSwitched()
      if (again) return again.answer
      throw error
    }
  }
