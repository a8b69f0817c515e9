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

/** Whose evidence is being gathered. Nothing is remembered here: the account can change at any time. */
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

    /** The accounts whose folders are kept tidy. */
    maintainedScopes: () =>
      saved()
        .slice(0, MAX_MAINTAINED)
        .flatMap(({ id }) => (isId(id) ? [scopeOf(id)] : [])),

    /** Changes with the account and with each of its sign-ins. */
    gameOwnerKey(): string | null {
      const scope = currentAccountScope()
      const session = currentOnlineSession()
      return scope && session && `${scope.key}:${session.id}:${session.token}`
    },
  }
}
