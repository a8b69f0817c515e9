import { readStored, writeStored } from '../stored'

const storageKey = (userId: number, key: string) => `vsl.pref.${userId}.${key}`

/** What this account chose on this machine; null without a user, without a choice or without storage. */
export const readAccountPref = (userId: number | null | undefined, key: string): string | null =>
  userId ? readStored(storageKey(userId, key)) : null

export function writeAccountPref(userId: number | null | undefined, key: string, value: string): void {
  if (userId) writeStored(storageKey(userId, key), value)
}

/** Returns the stored choice if it is still among the options, else the fallback, else the first option. */
export const pickOption = (
  options: readonly string[],
  fallback?: string | null,
  stored?: string | null,
): string => [stored, fallback].find((choice) => choice && options.includes(choice)) ?? options[0] ?? ''
