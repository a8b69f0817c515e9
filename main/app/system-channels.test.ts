import { expect, test, vi } from 'vitest'
import { registryWithPages } from '../ipc/pages.fixture'
import { createScreenAccess, serveScreenPermission } from '../voice/screen-permission'
import { serveWindowChannels } from '../window/channels'
import { serveAppChannels } from './app-channels'

/** A machine whose user has allowed nothing yet, and says yes when asked. */
function machine(platform: NodeJS.Platform) {
  const { registry, pages, call } = registryWithPages()
  let status: 'granted' | 'not-determined' = 'not-determined'
  const ask = vi.fn(async () => Boolean((status = 'granted')))
  const openExternal = vi.fn(async () => {})
  const systemPreferences = { getMediaAccessStatus: () => status, askForMediaAccess: ask }
  const system = { platform, openExternal, systemPreferences }
  serveAppChannels(registry, { ...system, info: vi.fn(), quit: vi.fn(), openSocial: vi.fn() })
  const desktopCapturer = { getSources: () => ask().then(() => []) }
  serveScreenPermission(registry, createScreenAccess({ ...system, desktopCapturer }))
  serveWindowChannels(registry, platform)
  return { call, ask, openExternal, window: pages.main.window! }
}

const privacy = 'x-apple.systempreferences:com.apple.preference.security?Privacy_'

test.each([
  [
    'darwin',
    [
      `${privacy}Microphone`,
      'x-apple.systempreferences:com.apple.LoginItems-Settings.extension',
      `${privacy}ScreenCapture`,
    ],
  ],
  ['win32', ['ms-settings:privacy-microphone']],
  ['linux', []],
] as const)('the settings that %s has to open', async (platform, opened) => {
  const { call, openExternal } = machine(platform)
  await call('app:open-microphone-settings')
  await call('app:open-background-service-settings')
  await call('voice-widget:open-screen-settings')
  expect(openExternal.mock.calls.flat()).toEqual(opened)
})

test.each([
  ['darwin', 'app:ask-microphone', true, 1],
  ['win32', 'app:ask-microphone', true, 0],
  ['darwin', 'voice-widget:screen-permission', 'required', 0],
  ['darwin', 'voice-widget:request-screen-permission', 'granted', 1],
  ['win32', 'voice-widget:request-screen-permission', 'granted', 0],
  ['linux', 'voice-widget:request-screen-permission', 'unsupported', 0],
] as const)(
  'on %s, %s answers %s and troubles the user %i times',
  async (platform, channel, reply, asked) => {
    const { call, ask } = machine(platform)
    expect([await call(channel), await call(channel)]).toEqual([{ reply }, { reply }])
    expect(ask).toHaveBeenCalledTimes(asked)
  },
)

test('a microphone that can’t be asked for is not allowed', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { call, ask } = machine('darwin')
  ask.mockRejectedValue(new Error('no entitlement'))
  expect(await call('app:ask-microphone')).toEqual({ reply: false })
})

test.each([
  ['darwin', [40, 40, 96], [14, 42]],
  ['darwin', [27, 97, NaN, '40'], []],
  ['win32', [40], []],
] as const)('on %s, title bars of %j put the window buttons at %j', async (platform, heights, tops) => {
  const { call, window } = machine(platform)
  const places: unknown[] = []
  Object.assign(window, {
    getWindowButtonPosition: () => places.at(-1) ?? null,
    setWindowButtonPosition: (place: unknown) => places.push(place),
  })
  for (const height of heights) await call('window:set-titlebar-height', height)
  expect(places).toEqual(tops.map((y) => ({ x: 14, y })))
})
