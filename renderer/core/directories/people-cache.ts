import { bridge } from '../bridge'
import { accountEpoch, onAccountReset } from '../data'
import { cloneJson } from '../request'
import { usePeople } from './people-store'

const SAVE_DELAY_MS = 2000

let activeAccount: number | null = null
let saveTimer: ReturnType<typeof setTimeout> | undefined

/** Loads the people saved when this account was last used, so that names are shown before the first reply. */
export async function hydratePeople(accountId: number): Promise<void> {
  activeAccount = accountId
  const epoch = accountEpoch.value
  try {
    const { people } = await bridge().peopleCache.get(accountId)
    if (epoch !== accountEpoch.value || activeAccount !== accountId) return
    usePeople().hydrate(people.map((entry) => ({ ...entry, checked_at: 0 })))
  } catch {
    // Without the saved people, names are shown as soon as replies contain them.
  }
}

/** Saves the directory after a short delay, with all changes until then. */
export function savePeopleSoon(): void {
  if (saveTimer !== undefined || activeAccount === null) return
  saveTimer = setTimeout(() => {
    saveTimer = undefined
    if (activeAccount === null) return
    bridge()
      .peopleCache.set(activeAccount, cloneJson(usePeople().snapshot()))
      .catch(() => {})
  }, SAVE_DELAY_MS)
}

onAccountReset(() => {
  activeAccount = null
  clearTimeout(saveTimer)
  saveTimer = undefined
})
