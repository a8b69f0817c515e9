import type { UseQueryEntry } from '@pinia/colada'
import { ApiError } from '@vostrala/api/error'
import { accountKey, accountSignal, queryCache, type ChangeDomain, type ResourceName } from '../data'
import { accountSwitched, inTime } from '../request'
import { findEffect, isOutcomeUnknown, isRefusal, lookForEffect, showTruth } from './outcome'

/** How long a change waits for the lists that show it, so that its button isn't free before they do. */
const SHOWN_MS = 3000

/** The server has looked at the change and won't have it; it was neither the sign-in nor the number of requests. */
const isUnwanted = (error: unknown) => isRefusal(error) && ![401, 429].includes(error.status)

/** A view that doesn't know its id yet leaves an entry behind for which there is nothing to ask. */
const wasAsked = ({ active, pending, state }: UseQueryEntry) =>
  active || pending !== null || state.value.status !== 'pending'

/**
 * Makes every cached answer of the named resources stale and asks for them again, shown or not. Settles once those on
 * screen have their answer, and never fails.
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
  /** What the change makes stale. Without a result nobody knows yet whether it has happened. */
  invalidates:
    | readonly ChangeDomain[]
    | ((result: Result | undefined, ...args: Args) => readonly ChangeDomain[])
  /**
   * Finds the change on the server after its answer got lost, and says what that answer would have been. Whatever
   * can't be sent twice without harm has this.
   */
  effect?: (...args: Args) => Promise<{ answer: Result } | null>
  after?: (result: Result, ...args: Args) => unknown
}

/** For the effect of a change that answers nothing. */
export const happened = (found: boolean): { answer: void } | null => (found ? { answer: undefined } : null)

/**
 * An operation that changes something on the server. After it has succeeded the resources it made stale are
 * fetched again; `after` may do more.
 *
 * Where the answer got lost, it looks for the effect before the caller hears of a failure and can send it again; and
 * in any case the page is brought to what the server has.
 */
export function defineMutation<Args extends unknown[], Result>(
  mutation: Mutation<Args, Result>,
): (...args: Args) => Promise<Result> {
  const { send, invalidates, effect, after } = mutation
  const stale = (result: Result | undefined, args: Args) =>
    typeof invalidates === 'function' ? invalidates(result, ...args) : invalidates

  const show = (result: Result | undefined, args: Args) =>
    inTime(invalidateResources(stale(result, args)), SHOWN_MS).catch(() => {})

  /** The account whose last try was given up on. The server may have done it since: the next try looks before it asks. */
  let doubted: AbortSignal | undefined
  const mayBeDone = (error: unknown, account: AbortSignal) =>
    isOutcomeUnknown(error) || (error instanceof ApiError && doubted === account)

  /** What the change has answered, as far as the server shows it. */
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
      // What the page offered may have ended, be full or be somebody else's by now: it is to show why.
      if (!account.aborted && isUnwanted(error)) void show(undefined, args)
      throw error
    })
    doubted = undefined
    // Neither a list that can't be read nor a failure in what follows undoes the change.
    await Promise.allSettled([show(result, args), (async () => after?.(result, ...args))()])
    // What the caller does next is not for the next user.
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
