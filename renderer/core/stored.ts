import { ref, watch, type Ref } from 'vue'

/** Reads an entry of the page's local storage. Returns null if there is none or if the storage can't be read. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Saves an entry. Null removes it. */
export function writeStored(key: string, text: string | null): void {
  try {
    if (text === null) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
  } catch {
    // If the storage can't be written, the choice lasts until the page closes.
  }
}

const textOf = (value: unknown) =>
  value === null ? null : String(typeof value === 'boolean' ? Number(value) : value)

/** Returns a setting of this machine that is saved at every change. A boolean is stored as "1" or "0". */
export function storedRef<T extends string | number | boolean | null>(
  key: string,
  read: (text: string | null) => T,
): Ref<T> {
  const setting = ref(read(readStored(key))) as Ref<T>
  watch(setting, (value) => writeStored(key, textOf(value)), { flush: 'sync' })
  return setting
}

/** Reads a setting that has only these values. The first value is the default. */
export const oneOf =
  <T extends string>(...values: [T, ...T[]]) =>
  (text: string | null) =>
    values.find((value) => value === text) ?? values[0]
