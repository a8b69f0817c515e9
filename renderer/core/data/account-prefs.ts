const storageKey = (userId: number, key: string) => `vsl.pref.${userId}.${key}`

/** What this account chose on this machine; null without a user, without a choice or without storage. */
export function readAccountPref(userId: number | null | undefined, key: string): string | null {
  if (!userId) return null
  try {
    return localStorage.getItem(storageKey(userId, key))
  } catch {
    return null
  }
}

export function writeAccountPref(userId: number | null | undefined, key: string, value: string): void {
  if (!userId) return
  try {
    localStorage.setItem(storageKey(userId, key), value)
  } catch {
    // If the storage is full or forbidden, the choice still works but isn't remembered.
  }
}

/** Returns the stored choice if it is still among the options, else the fallback, else the first option. */
export const pickOption = (
  options: readonly string[],
  fallback?: string | null,
  stored?: string | null,
): string => [stored, fallback].find((choice) => choice && options.includes(choice)) ?? options[0] ?? ''
