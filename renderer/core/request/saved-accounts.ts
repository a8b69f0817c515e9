import { readonly, ref } from 'vue'
import type { SavedAccount } from '../../../bridge'
import { bridge } from '../bridge'
import { cloneJson } from './machine'

const accounts = ref<SavedAccount[]>([])

/** The accounts that the sign-in page offers, most recent first. */
export const savedAccounts = readonly(accounts)

export async function loadSavedAccounts(): Promise<void> {
  const { accounts: stored = [], token } = await bridge().prefs.get()
  const known = !token || stored.some((account) => account.token === token)
  accounts.value = known ? stored : [{ id: 0, nickname: '上次登录的账号', avatar_url: '', token }, ...stored]
}

export async function saveAccount(account: SavedAccount): Promise<void> {
  const others = accounts.value.filter(({ id, token }) => id !== account.id && token !== account.token)
  accounts.value = [account, ...others]
  await bridge().prefs.set({ accounts: cloneJson(accounts.value) })
}

export async function removeSavedAccount(token: string): Promise<void> {
  const kept = () => accounts.value.filter((account) => account.token !== token)
  const stored = await bridge().prefs.get()
  await bridge().prefs.set({ accounts: cloneJson(kept()), ...(stored.token === token && { token: null }) })
  // Taken again: an account may have been saved while the write ran.
  accounts.value = kept()
}
