import type { Preferences, SavedAccount } from '../../bridge'
import { isRecord, isText } from '../ipc/read'
import type { Keychain } from './keychain'
import { readProfile } from './read'

interface SealedAccount extends Omit<SavedAccount, 'token'> {
  tokenEnc?: string
  onlineOwnerEnc?: string
}

/**
 * Keeps the secrets in the sealed form in which the file last held them. If the keychain refuses to seal a secret, its
 * old sealed form is written back, because the keychain may work again tomorrow. An account that couldn't be opened is
 * known only here. It stays in the file, although the page's list doesn't contain it.
 */
export function createSealedSecrets(keychain: Keychain) {
  const accounts = new Map<number, SealedAccount>()
  // Accounts that were removed in this run. If the file is read only after that, it must not bring them back.
  const removedIds = new Set<number>()
  let isTokenReplaced = false
  let tokenEnc: string | undefined
  let wasRefused = false

  function seal(secret: unknown) {
    if (!isText(secret) || secret === '') return undefined
    const sealed = keychain.seal(secret)
    if (!sealed) wasRefused = true
    return sealed ?? undefined
  }
  const sealedForm = (sealed: unknown, plain: unknown) => (isText(sealed) && sealed) || seal(plain)

  function sealAccount({ token, ...profile }: SavedAccount, resumeHash: string | undefined): SealedAccount {
    const last = accounts.get(profile.id)
    const entry = {
      ...profile,
      tokenEnc: seal(token) ?? last?.tokenEnc,
      onlineOwnerEnc: seal(resumeHash) ?? last?.onlineOwnerEnc,
    }
    accounts.set(entry.id, entry)
    return entry
  }

  return {
    takeFrom(file: Record<string, unknown>) {
      if (!isTokenReplaced) tokenEnc = sealedForm(file.tokenEnc, file.token)
      for (const entry of Array.isArray(file.accounts) ? file.accounts.filter(isRecord) : []) {
        const profile = readProfile(entry)
        const sealed = sealedForm(entry.tokenEnc, entry.token)
        if (!profile || !sealed || removedIds.has(profile.id)) continue
        const onlineOwnerEnc = sealedForm(entry.onlineOwnerEnc, entry.onlineOwner)
        accounts.set(profile.id, { ...profile, tokenEnc: sealed, onlineOwnerEnc })
      }
    },

    accountIds: () => [...accounts.keys()],

    /** Whether the last save left out a secret, or wrote an older one in its place. */
    wasRefused: () => wasRefused,

    forgetToken() {
      isTokenReplaced = true
      tokenEnc = undefined
    },

    forgetAccount(id: number) {
      removedIds.add(id)
      accounts.delete(id)
    },

    /** Returns the fields of the file that hold the current token and the accounts. */
    sealAll({ token, accounts: listed }: Preferences, onlineResume: ReadonlyMap<number, string>) {
      wasRefused = false
      const entries = listed.map((account) => sealAccount(account, onlineResume.get(account.id)))
      const unopened = [...accounts.values()].filter(({ id }) => !listed.some((account) => account.id === id))
      tokenEnc = seal(token) ?? tokenEnc
      // If the keychain refuses, the token may still belong to a saved account, whose entry holds it in sealed form.
      const current = tokenEnc ?? entries[listed.findIndex((account) => account.token === token)]?.tokenEnc
      if (token && !current) console.warn('[preferences] 系统钥匙串不可用，登录状态只在本次运行中保留')
      return { tokenEnc: current ?? null, accounts: [...entries, ...unopened] }
    },
  }
}
