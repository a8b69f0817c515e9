/*
 * Checks how the network preferences are read from `localStorage`, written back, and kept when
 * storage fails. Stored texts must be set before `startPage`, which loads a new copy of the
 * module.
 */
import { afterEach, expect, test, vi } from 'vitest'

const key = (name: string) => `vostrala.network.${name}`
function startPage() {
  // Without this, the second import would return the same module with its values still in memory.
  // `localStorage` stays, as in a reload.
  vi.resetModules()
  return import('./network-preferences')
}
afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
})

test('a value that an update resets is reset in the first run already, and only in that', async () => {
  localStorage.setItem(key('latencyFirst'), '1')
  const { networkLatencyFirst } = await startPage()
  expect(networkLatencyFirst.value).toBe(false)
  networkLatencyFirst.value = true
  // The stored `1` was reset in the first run, but the choice made after that survives the next
  // start.
  expect((await startPage()).networkLatencyFirst.value).toBe(true)
})

test('unknown texts read as the defaults and stay; only null removes the arguments', async () => {
  localStorage.setItem(key('transportProto'), 'quic')
  localStorage.setItem(key('forceRelay'), 'true')
  const { networkTransportProto, networkForceRelay, networkCustomArgs } = await startPage()
  expect([networkTransportProto.value, networkForceRelay.value]).toEqual(['auto', false])
  // Reading falls back to `auto` without overwriting the unknown text.
  expect(localStorage.getItem(key('transportProto'))).toBe('quic')
  for (const text of ['', null]) {
    networkCustomArgs.value = text
    expect(localStorage.getItem(key('customArgs'))).toBe(text)
  }
})

test('without storage the choices hold for this run', async () => {
  const deny = () => {
    throw new Error('denied')
  }
  vi.stubGlobal('localStorage', { getItem: deny, setItem: deny })
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {})
  const { networkForceRelay } = await startPage()
  networkForceRelay.value = true
  expect(networkForceRelay.value).toBe(true)
})
