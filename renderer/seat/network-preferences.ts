import { ref, watch, type Ref } from 'vue'
import type { TransportProto } from '../../bridge'
import { runPreferenceMigrations } from '../core/preference-migrations'

// `app/main.ts` runs the migrations too, but only after this module has loaded and read the settings below.
runPreferenceMigrations()

function read(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function write(key: string, text: string | null): void {
  try {
    if (text === null) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
  } catch {
    // If the choice can't be stored, it still holds until the page closes.
  }
}

/** A setting that is stored on this machine and shared by all its accounts. */
function stored<T>(
  key: string,
  decode: (text: string | null) => T,
  encode: (value: T) => string | null,
): Ref<T> {
  const value = ref(decode(read(key))) as Ref<T>
  watch(value, (next) => write(key, encode(next)), { flush: 'sync' })
  return value
}

const storedSwitch = (key: string) =>
  stored(
    key,
    (text) => text === '1',
    (on) => (on ? '1' : '0'),
  )

export const networkForceRelay = storedSwitch('vostrala.network.forceRelay')
export const networkLatencyFirst = storedSwitch('vostrala.network.latencyFirst')
export const networkTransportProto = stored<TransportProto>(
  'vostrala.network.transportProto',
  (text) => (text === 'tcp' || text === 'udp' || text === 'both' ? text : 'auto'),
  (proto) => proto,
)
export const networkCustomArgs = stored(
  'vostrala.network.customArgs',
  (text) => text,
  (text) => text,
)
