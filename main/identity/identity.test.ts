import { createHash } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { createDeviceHash, createOnlineIdentity } from '.'

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')
const zeros = '00000000-0000-0000-0000-000000000000'
const id = '4C4C4544-0042-4A10-8053-B4C04F4E3632'

test.each([
  ['the first source', { machine_id_wmic: `UUID\r\n${id}\r\n` }, id],
  ['past a placeholder', { machine_id_wmic: zeros, machine_id_powershell: id }, id],
  ['the registry at last', { machine_id_registry: `MachineGuid REG_SZ ${id}` }, id],
  ['no source at all', {}, null],
])('Windows machine: %s', async (_case, answers: Record<string, string>, expected) => {
  const runOptionalProbe = async (probe: string) => answers[probe] ?? ''
  const hash = await createDeviceHash({ platform: 'win32', runOptionalProbe })()
  expect(hash).toBe(expected ? sha256(`vostrala/device/v1${expected.toLowerCase()}`) : '')
})

function clientWith(reply: () => Promise<Response> = async () => new Response('{}')) {
  const prefs = {
    token: 'token-a' as string | null,
    deviceId: 'device',
    accounts: [{ id: 7, token: 'token-a' }],
  }
  const fetch = vi.fn(reply)
  const setOnlineResume = vi.fn()
  const identity = createOnlineIdentity({
    apiOrigin: 'https://api',
    version: '1.0.0',
    platform: 'darwin',
    arch: 'arm64',
    preferences: { getPreferences: () => prefs as never, setOnlineResume, readOnlineResume: () => null },
    deviceHash: async () => 'hash',
    fetch: fetch as never,
  })
  return { prefs, fetch, setOnlineResume, identity }
}

test('one launch report for each sign-in; none without an online session', async () => {
  const { prefs, fetch, identity } = clientWith()
  await identity.sendLifecycleReport('launch')
  expect(fetch).not.toHaveBeenCalled()
  identity.recordOnlineSession('online-1')
  await identity.sendLifecycleReport('launch')
  await identity.sendLifecycleReport('launch')
  expect(fetch).toHaveBeenCalledTimes(1)
  prefs.token = 'token-b'
  identity.recordOnlineSession('online-2')
  await identity.sendLifecycleReport('launch')
  expect(fetch).toHaveBeenCalledTimes(2)
})

test('a report that failed or hung is sent again at the next request', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { fetch, identity } = clientWith(() => new Promise(() => {}))
  identity.recordOnlineSession('online-1')
  await identity.sendLifecycleReport('launch', 5)
  fetch.mockResolvedValue(new Response('{}'))
  await identity.sendLifecycleReport('launch')
  expect(fetch).toHaveBeenCalledTimes(2)
})

test('the session belongs to the account that was signed in when it was handed over', async () => {
  const { prefs, fetch, setOnlineResume, identity } = clientWith()
  identity.recordOnlineSession('online-1')
  expect(setOnlineResume).toHaveBeenCalledWith(7, sha256('token-a:online-1'))
  expect(identity.currentOnlineSession()).toEqual({ id: 'online-1', token: 'token-a' })
  prefs.token = 'token-b'
  expect(identity.currentOnlineSession()).toBe(null)
  await identity.endOnlineSession()
  expect(fetch).not.toHaveBeenCalled()
})
