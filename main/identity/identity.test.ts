import { createHash } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { registryWithPages } from '../ipc/pages.fixture'
import { createDeviceHash, createOnlineIdentity, serveOnlineIdentity } from '.'

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')
const zeros = '00000000-0000-0000-0000-000000000000'
const id = '4C4C4544-0042-4A10-8053-B4C04F4E3632'

test.each([
  ['the first source', { machine_id_wmic: `UUID\r\n${id}\r\n` }, id],
  ['past a placeholder', { machine_id_wmic: zeros, machine_id_powershell: id }, id],
  ['the registry at last', { machine_id_registry: `MachineGuid REG_SZ ${id}` }, id],
  ['no source at all', {}, null],
])('Windows machine: %s', async (_case, answers: Record<string, string>, expected) => {
  // Only a program in the system's folder may answer, not one of the same name in PATH or beside the client.
  const runOptionalProbe = async (probe: string, file: string) =>
    (file.startsWith('D:\\Windows\\System32\\') && answers[probe]) || ''
  const env = { SystemRoot: 'D:\\Windows' }
  const hash = await createDeviceHash({ platform: 'win32', env, runOptionalProbe })()
  expect(hash).toBe(expected ? sha256(`vostrala/device/v1${expected.toLowerCase()}`) : '')
})

test('a Mac is known by the id of its platform, and asked once', async () => {
  const runOptionalProbe = vi.fn(async () => `"IOPlatformSerialNumber" = "C02"\n"IOPlatformUUID" = "${id}"`)
  const getDeviceHash = createDeviceHash({ platform: 'darwin', runOptionalProbe })
  await getDeviceHash()
  expect(await getDeviceHash()).toBe(sha256(`vostrala/device/v1${id.toLowerCase()}`))
  expect(runOptionalProbe).toHaveBeenCalledOnce()
})

function clientWith(reply: () => Promise<Response> = async () => new Response('{}')) {
  const prefs = {
    token: 'token-a' as string | null,
    deviceId: 'device',
    accounts: [{ id: 7, token: 'token-a' }],
  }
  const fetch = vi.fn(reply)
  const setOnlineResume = vi.fn()
  const getPreferences = vi.fn(() => prefs as never)
  const clock = { now: 0 }
  const identity = createOnlineIdentity({
    apiOrigin: 'https://api',
    version: '1.0.0',
    platform: 'darwin',
    arch: 'arm64',
    preferences: { getPreferences, setOnlineResume, readOnlineResume: () => null },
    getDeviceHash: async () => 'hash',
    async fetch(_url, { redirect }) {
      if (redirect !== 'error') throw new Error('a redirect would take all of it along')
      return fetch()
    },
    now: () => clock.now,
  })
  return { prefs, clock, fetch, getPreferences, setOnlineResume, identity }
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
  const { prefs, setOnlineResume, identity } = clientWith()
  identity.recordOnlineSession('online-1')
  expect(setOnlineResume).toHaveBeenCalledWith(7, sha256('token-a:online-1'))
  expect(identity.signedInSession()).toEqual({ id: 'online-1', token: 'token-a' })
  prefs.token = 'token-b'
  expect(identity.signedInSession()).toBe(null)
  expect(identity.currentOnlineSession()).toEqual({ id: 'online-1', token: 'token-a' })
})

test('the time online counts on while the same session is handed over again', () => {
  const { prefs, clock, identity } = clientWith()
  const handOver = (id: string | null) => {
    clock.now += 1
    return identity.recordOnlineSession(id)
  }
  expect([handOver('one'), handOver('one'), handOver('two')]).toEqual([1, 1, 3])
  prefs.token = 'token-b'
  expect([handOver('two'), handOver(null), identity.currentOnlineSession()]).toEqual([4, null, null])
})

test('a client that quits before the shell is ready leaves the preferences unread', async () => {
  const { getPreferences, identity } = clientWith()
  await identity.sendLifecycleReport('exit')
  await identity.endOnlineSession()
  expect([identity.currentOnlineSession(), getPreferences.mock.calls]).toEqual([null, []])
})

test('a page that gives its session up waits until what was borrowed with it is given back', async () => {
  const { registry, call } = registryWithPages()
  let giveBack!: (value?: unknown) => void
  const signedOut = () => new Promise((resolve) => (giveBack = resolve))
  serveOnlineIdentity(registry, clientWith().identity, { signedIn: () => {}, signedOut })
  const answered = vi.fn()
  const asked = call('app:set-online-session', null).then(answered)
  await new Promise((resolve) => setImmediate(resolve))
  expect(answered).not.toHaveBeenCalled()
  giveBack()
  await asked
})
