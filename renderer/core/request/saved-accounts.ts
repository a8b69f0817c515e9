import { readonly, ref } from 'vue'
import type { SavedAccount } from '../../../bridge'
import { bridge } from '../bridge'
import { cloneJson } from './machine'

const accounts = ref<SavedAccount[]>([])
/** Tokens whose removal is being written: a save in that moment must not bring them back. */
const leaving = new Set<string>()

const listToStore = () => cloneJson(accounts.value.filter(({ token }) => !leaving.has(token)))

/** The accounts that the sign-in page offers, most recent first. */
export const savedAccounts = readonly(accounts)

export async function loadSavedAccounts(): Promise<void> {
  const { accounts: stored = [], token } = await bridge().prefs.get()
  const known = !token || stored.some((account) => account.token === token)
  accounts.value = known ? stored : [{ id: 0, nickname: '上次登录的账号', avatar_url: '', token }, ...stored]
}

export async function saveAccount(account: SavedAccount): Promise<void> {
  const others = accounts.value.filter(({ id, token }) => id !== account.id && token !== account.token)
  // The platform may send null for the name and for the picture.
  const shown = { ...account, nickname: account.nickname ?? '', avatar_url: account.avatar_url ?? '' }
  accounts.value = [shown, ...others]
  await bridge().prefs.set({ accounts: listToStore() })
}

/** Updates the account's name and picture for the sign-in page. The account's place in the list stays. */
export async function updateSavedAccount({
  id,
  nickname,
  avatar_url,
}: Omit<SavedAccount, 'token'>): Promise<void> {
  const saved = accounts.value.find((account) => account.id === id)
  const look = { nickname: nickname ?? '', avatar_url: avatar_url ?? '' }
  if (!saved || (saved.nickname === look.nickname && saved.avatar_url === look.avatar_url)) return
  Object.assign(saved, look)
  await bridge().prefs.set({ accounts: listToStore() })
}

export async function removeSavedAccount(token: string): Promise<void> {
  leaving.add(token)
  try {
    const stored = await bridge().prefs.get()
    await bridge().prefs.set({ accounts: listToStore(), ...(stored.token === token && { token: null }) })
    // Reads `accounts` again, because an account may have been saved during the write.
    accounts.value = accounts.value.filter((account) => account.token !== token)
  } finally {
    leaving.delete(token)
  }
}
