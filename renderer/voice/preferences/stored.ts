import { ref, watch, type Ref } from 'vue'

/** Null also where storage can't be read: voice then works with its defaults. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

export function writeStored(key: string, text: string): void {
  try {
    localStorage.setItem(key, text)
  } catch {
    // The choice holds until the page closes.
  }
}

/** A setting of this machine, written back at every change; a flag as "1" or "0". */
export function storedRef<T extends string | number | boolean>(
  key: string,
  read: (text: string | null) => T,
) {
  const setting = ref(read(readStored(key))) as Ref<T>
  watch(setting, (value) => writeStored(key, String(typeof value === 'boolean' ? Number(value) : value)), {
    flush: 'sync',
  })
  return setting
}

export const wholeWithin = (value: number, min: number, max: number): number =>
  Math.min(max, Math.max(min, Math.round(value)))
