import { ref, watch, type Ref } from 'vue'

/** Returns null if there is no entry or if storage can't be read. Voice then uses its defaults. */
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
    // If storage can't be written, the choice is kept until the page is closed.
  }
}

/** Returns a setting of this machine that is saved at every change. A boolean is stored as "1" or "0". */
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
