import type { OnlineSession } from '../../bridge'
import { isId } from '../ipc/read'
import type { PreferencesStore } from '../preferences'
import type { AccountScope } from './shapes'

const MAX_MAINTAINED = 32

interface Deps {
  preferences: Pick<PreferencesStore, 'getPreferences'>
  accountCacheFolder: (accountId: number) => string
  currentOnlineSession: () => OnlineSession | null
}

/** Tells for which account evidence is gathered. Reads the preferences each time, as the account can change. */
export function createDiagnosticAccounts({ preferences, accountCacheFolder, currentOnlineSession }: Deps) {
  const saved = () => preferences.getPreferences().accounts
  const scopeOf = (id: number): AccountScope => ({ directory: accountCacheFolder(id), key: String(id) })

  function currentAccountScope(): AccountScope | null {
    const { token } = preferences.getPreferences()
    const account = token && saved().find((each) => each.token === token)
    return account && isId(account.id) ? scopeOf(account.id) : null
  }

  return {
    currentAccountScope,
    scopeExists: (key: string) => saved().some(({ id }) => String(id) === key),

    /** Returns the accounts whose diagnostics files are cleaned up regularly. */
    maintainedScopes: () =>
      saved()
        .slice(0, MAX_MAINTAINED)
        .flatMap(({ id }) => (isId(id) ? [scopeOf(id)] : [])),

    /** Returns a key that changes with the account and with each sign-in, or null if nobody is signed in. */
    gameOwnerKey(): string | null {
      const scope = currentAccountScope()
      const session = currentOnlineSession()
      return scope && session && `${scope.key}:${session.id}:${session.token}`
    },
  }
}
