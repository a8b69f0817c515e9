import type { Preferences, SavedAccount } from '../../bridge'
import { isRecord, isText } from '../ipc/read'
import type { Keychain } from './keychain'
import { readProfile } from './read'

interface SealedAccount extends Omit<SavedAccount, 'token'> {
  tokenEnc?: string
  onlineOwnerEnc?: string
}

/**
 * The secrets in the form in which the file last held them. A keychain may refuse today and answer tomorrow, so that
 * form is written back wherever no new one can be had. An account that could not be opened lives only here: the page
 * doesn't know it, and its absence from the page's list doesn't remove it.
 */
export function createSealedSecrets(keychain: Keychain) {
  const accounts = new Map<number, SealedAccount>()
  // The file may be read only after these were given up, and must not bring them back.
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

    /** The file's members for this sign-in state. */
    sealAll({ token, accounts: listed }: Preferences, onlineResume: ReadonlyMap<number, string>) {
      wasRefused = false
      const entries = listed.map((account) => sealAccount(account, onlineResume.get(account.id)))
      const unopened = [...accounts.values()].filter(({ id }) => !listed.some((account) => account.id === id))
      tokenEnc = seal(token) ?? tokenEnc
      // A saved account that is chosen while the keychain refuses has its sealed token already.
      const current = tokenEnc ?? entries[listed.findIndex((account) => account.token === token)]?.tokenEnc
      if (token && !current) console.warn('[preferences] 系统钥匙串不可用，登录状态只在本次运行中保留')
      return { tokenEnc: current ?? null, accounts: [...entries, ...unopened] }
    },
  }
}
