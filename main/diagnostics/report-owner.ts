import type { OnlineSession } from '../../bridge'
import type { AccountStoreDeps } from './context'
import type { AccountScope } from './shapes'

export interface ReportOwner {
  account: AccountScope
  session: OnlineSession
  /** Asked again after each wait: the next report may be another account's, or another sign-in's. */
  isCurrent: () => boolean
}

/** Who is signed in and online; null when nobody is, and then there is nobody to report for. */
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
