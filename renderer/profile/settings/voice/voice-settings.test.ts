/*
 * Runs the settings model in a real effect scope, while the shell, the browser's device list and
 * the microphone are replaced. The rest of the voice module is real, so its refs are shared
 * between the tests and have to be reset. A requested microphone stays pending until a test calls
 * `comeUp`, which lets the tests change settings or leave the panel between the request and its
 * result. `opened` keeps the requests in order.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import {
  gateMode,
  inputDevice,
  noiseSuppression,
  pushToTalkKey,
  pushToTalkSuspended,
  voiceKeyRevision,
  type VoiceProcessingConfig,
} from '../../../voice'
import { meterPercent, useVoiceSettings } from './voice-settings-model'

/** The microphones that were requested. Each is only opened when the test calls `comeUp`. */
const opened = vi.hoisted(
  () =>
    [] as {
      /**
       * The requested device ID, whichever constraint keyword it was passed under.
       */
      device: unknown
      /**
       * Answers the pending request and waits for the model to react. A second call changes
       * nothing, because a promise settles only once.
       */
      comeUp(): Promise<unknown>
      isClosed: boolean
      /**
       * The configurations sent to this microphone after its start, oldest first.
       */
      configs: VoiceProcessingConfig[]
    }[],
)

// Vitest moves this call above the imports, so `opened` has to come from `vi.hoisted` to exist by
// then.
vi.mock('../../../voice', async (original) => {
  const startMicTest = ({ deviceId }: MediaTrackConstraints) =>
    new Promise((resolve) => {
      const microphone: (typeof opened)[number] = {
        device: Object.values(deviceId as object)[0],
        isClosed: false,
        configs: [],
        comeUp() {
          resolve({
            setConfig: (config: VoiceProcessingConfig) => microphone.configs.push(config),
            stop: async () => void (microphone.isClosed = true),
          })
          return flushPromises()
        },
      }
      // This runs during the request itself, so the index in `opened` is the order of requests,
      // not the order in which the microphones come up.
      opened.push(microphone)
    })
  return {
    ...(await original<object>()),
    // There is no call in these tests, so the level can only come from a microphone test.
    useVoice: () => ({ pushToTalkAvailability: 'ready', gateLevel: null }),
    loadVoiceProcessor: async () => ({ startMicTest }),
  }
})

const device = (deviceId: string, label = '') => ({ kind: 'audioinput', deviceId, label })
/**
 * Read anew by each `enumerateDevices` call, so a test can replace the list while the model is in
 * use.
 */
let devices: object[]
let scope: EffectScope
let settings: ReturnType<typeof useVoiceSettings>

beforeEach(async () => {
  devices = [device('usb', '耳麦'), device('web', '摄像头')]
  vi.stubGlobal('vostrala', {
    app: { askMicrophone: async () => true },
    voiceWidget: { available: async () => false },
  })
  vi.stubGlobal('navigator', {
    mediaDevices: Object.assign(new EventTarget(), { enumerateDevices: async () => devices }),
  })
  gateMode.value = 'auto'
  scope = effectScope()
  // The scope owns the model's cleanup callbacks, so stopping it stands for leaving the panel.
  settings = scope.run(useVoiceSettings)!
  await flushPromises()
})
afterEach(() => {
  // The scope stops before the refs are reset, so that its effects don't react to the reset.
  scope.stop()
  opened.length = 0
  inputDevice.value = 'default'
  noiseSuppression.value = 'standard'
  vi.unstubAllGlobals()
})

/**
 * Waits until the request is out, but the microphone isn't up yet: that takes `comeUp`.
 */
async function toggle() {
  settings.toggleTest()
  await flushPromises()
}

test('another microphone during a start: the first one is closed as soon as it is up', async () => {
  await toggle()
  inputDevice.value = 'usb'
  await flushPromises()
  expect(opened.map(({ device }) => device)).toEqual(['default', 'usb'])
  await opened[0]!.comeUp()
  // The late first microphone must not count as the running test: the model is still starting the
  // second one.
  expect([opened[0]!.isClosed, settings.testing.value, settings.testStarting.value]).toEqual([
    true,
    false,
    true,
  ])
  await opened[1]!.comeUp()
  expect([opened[1]!.isClosed, settings.testing.value, settings.testStarting.value]).toEqual([
    false,
    true,
    false,
  ])
})

const freeTalk = () => void (gateMode.value = 'off')
const leave = () => scope.stop()
test.each([
  ['free talk', 'starts', freeTalk],
  ['free talk', 'runs', freeTalk],
  ['leaving the panel', 'starts', leave],
  ['leaving the panel', 'runs', leave],
])('%s ends a test that %s', async (_case, state, end) => {
  await toggle()
  if (state === 'runs') await opened[0]!.comeUp()
  end()
  await flushPromises()
  // In the "starts" cases the microphone only comes up here, after the end, and must still be
  // closed. In the "runs" cases this call has no effect.
  await opened[0]!.comeUp()
  expect([opened[0]!.isClosed, settings.testing.value]).toEqual([true, false])
})

test('device names that arrive with the permission restart the test once, although one stays nameless', async () => {
  devices = [device('')]
  inputDevice.value = 'usb'
  navigator.mediaDevices.dispatchEvent(new Event('devicechange'))
  await flushPromises()
  // The chosen `usb` is not in the nameless list, so the default is shown, although the choice
  // itself is kept.
  expect([settings.needsPermission.value, settings.shownInput.value]).toEqual([true, 'default'])
  await toggle()
  // The names appear after the request for `default`, so the model can only find them once that
  // microphone is up. It then restarts with `usb`.
  devices = [device('usb', '耳麦'), device('odd')]
  await opened[0]!.comeUp()
  await opened[1]!.comeUp()
  // A third entry would mean that the nameless `odd` had caused another restart.
  expect(opened.map(({ device, isClosed }) => [device, isClosed])).toEqual([
    ['default', true],
    ['usb', false],
  ])
  expect(settings.inputOptions.value.map(({ label }) => label)).toEqual(['系统默认', '耳麦', '麦克风 2'])
})

test('back from the system settings, the user can allow the microphone in any mode', async () => {
  const app = { askMicrophone: async () => false, openMicrophoneSettings: async () => {} }
  vi.stubGlobal('vostrala', { app, voiceWidget: { available: async () => false } })
  gateMode.value = 'off'
  await settings.unlockLabels()
  expect(settings.errorDenied.value).toBe(true)
  await settings.openMicrophoneSettings()
  window.dispatchEvent(new Event('focus'))
  expect(settings.error.value).toBe('')
})

const silent = () => Promise.reject(new Error())
// The options and the permission fail separately. Without the options the switches stay locked;
// without the permission they can be used, though the same error is shown.
test.each([
  ['its options, which a switch would overwrite', { get: silent }, {}, false],
  ['the permission alone', {}, { screenPermission: silent }, true],
])('the voice widget where the shell can’t tell %s', async (_case, prefs, voiceWidget, usable) => {
  vi.stubGlobal('vostrala', {
    prefs: { get: async () => ({ voiceWidget: {} }), ...prefs },
    voiceWidget: { available: async () => true, screenPermission: async () => 'granted', ...voiceWidget },
  })
  const { widgetError, widgetAvailable } = scope.run(useVoiceSettings)!
  await flushPromises()
  expect([widgetError.value, widgetAvailable.value]).toEqual(['语音小窗设置加载失败', usable])
})

test('only a change of what the browser captures opens the microphone anew; the rest reaches the running test', async () => {
  noiseSuppression.value = 'enhanced'
  await toggle()
  await opened[0]!.comeUp()
  noiseSuppression.value = 'off'
  await flushPromises()
  expect(opened[0]!.configs.at(-1)).toMatchObject({ denoise: false, gate: 'auto' })
  gateMode.value = 'push-to-talk'
  await flushPromises()
  // Marks the configurations sent so far, so that the comparison below sees only what the key
  // revision caused: exactly one, with nothing transmitted.
  const sent = opened[0]!.configs.length
  voiceKeyRevision.value += 1
  await flushPromises()
  expect(opened[0]!.configs.slice(sent)).toMatchObject([{ transmit: false }])
  expect(opened).toHaveLength(1)
  noiseSuppression.value = 'standard'
  await flushPromises()
  // The change from `off` to `standard` closes the first microphone and requests a second, which
  // is still pending here.
  expect(opened.map(({ isClosed }) => isClosed)).toEqual([true, false])
})

test('the next key becomes the talk key; one that cannot goes on asking, and Escape keeps the old one', () => {
  const press = (code: string, init = {}) => {
    // Without `cancelable`, `defaultPrevented` would stay false whatever the handler did.
    const event = new KeyboardEvent('keydown', { code, cancelable: true, ...init })
    settings.recordTalkKey(event)
    return [event.defaultPrevented, pushToTalkKey.value, pushToTalkSuspended.value]
  }
  pushToTalkKey.value = 'KeyV'
  // While no key is being recorded, the press is left to the page and changes nothing.
  expect(press('KeyT')).toEqual([false, 'KeyV', false])
  pushToTalkSuspended.value = true
  // A repeat comes from a key that is already held down. It is swallowed, but not taken as the
  // choice.
  expect(press('Space', { repeat: true })).toEqual([true, 'KeyV', true])
  expect(press('Tab')).toEqual([true, 'KeyV', true])
  expect(settings.keyError.value).toBe('请选择键盘按键，或鼠标左键、右键、中键、侧键')
  expect(press('Escape')).toEqual([true, 'KeyV', false])
  pushToTalkSuspended.value = true
  expect(press('KeyT')).toEqual([true, 'KeyT', false])
})

test('the mouse press that becomes the talk key does nothing else in the page', async () => {
  vi.useFakeTimers()
  // `i` is an ordinary place in the page. `b` lies inside an element marked `data-room-teaching`,
  // where presses must still work during the recording.
  document.body.innerHTML = '<i></i><p data-room-teaching="1"><b></b></p>'
  const seen: string[] = []
  // The order of events on Windows, where `contextmenu` comes last.
  const events = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'auxclick', 'contextmenu']
  for (const type of events) document.addEventListener(type, () => seen.push(type))
  const press = (place: string) =>
    events.map((type) => {
      const event = new MouseEvent(type, { button: 2, bubbles: true, cancelable: true, composed: true })
      document.querySelector(place)!.dispatchEvent(event)
      return event.defaultPrevented
    })

  pushToTalkSuspended.value = true
  press('b')
  expect([seen.splice(0), pushToTalkSuspended.value]).toEqual([events, true])
  // The two pointer events are not cancelled, yet none of the six reaches the document, as the
  // empty `seen` shows.
  expect(press('i')).toEqual([false, true, false, true, true, true])
  expect([seen, pushToTalkKey.value, pushToTalkSuspended.value]).toEqual([[], 'MouseRight', false])
  // The rest of the press is held back only until the pending timers have run. After that, the
  // same button works in the page again.
  vi.runAllTimers()
  press('i')
  expect(seen).toEqual(events)
  vi.useRealTimers()
})

// The middle case is (-45 + 80) / 70 = 0.5. The other two lie outside the scale and are clamped to
// its ends.
test.each([
  [-90, '0%'],
  [-45, '50%'],
  [0, '100%'],
])('%d dB fill %s of the meter', (db, share) => {
  expect(meterPercent(db)).toBe(share)
})
