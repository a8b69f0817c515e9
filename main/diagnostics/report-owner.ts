import type { OnlineSession } from '../../bridge'
import type { AccountStoreDeps } from './context'
import type { AccountScope } from './shapes'

export interface ReportOwner {
  account: AccountScope
  session: OnlineSession
  /** Whether the same account is still signed in, with the same session. Must be checked after each wait. */
  isCurrent: () => boolean
}

/** Returns the account that is signed in and online, or null. Without one, there is nothing to report. */
export function reportOwner({
  scope,
  context,
}: Pick<AccountStoreDeps, 'scope' | 'context'>): ReportOwner | null {
  const account = scope()
  const { session: currentSession } = context()
  const session = currentSession()
  if (!account || !session) return null
  return {
    account,
    session,
    isCurrent() {
      const now = currentSession()
      return scope()?.key === account.key && now?.id === session.id && now.token === session.token
    },
  }
}
