import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { h, ref } from 'vue'
import { findTeachingElements, teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas, type TeachingView } from '../../teaching/schemas'
import * as panels from './index'

enableAutoUnmount(afterEach)

const modes = [
  { value: 'off', label: '自由说话', hint: '' },
  { value: 'push-to-talk', label: '按键说话', hint: '' },
]
const mode = ref('push-to-talk')
const recording = ref(false)
const recordTalkKey = vi.fn()
const supplied: Partial<Record<TeachingView, Record<string, unknown>>> = {
  VoiceSettings: {
    voiceGateMode: mode,
    voiceGateModeOptions: modes,
    voicePushToTalkRecording: recording,
    voicePushToTalkKey: ref('KeyV'),
    voiceKeyLabel: () => 'V',
    recordTalkKey,
    meterPercent: () => '0%',
    voiceGateThreshold: ref(-50),
    voiceNoiseSuppression: ref('off'),
    voiceNoiseSuppressionOptions: modes,
    voiceMicOnJoin: ref('off'),
    voiceMicOnJoinOptions: modes,
    teamSoundPreviewing: ref(false),
    roomTeamSoundsEnabled: ref(true),
  },
  SocialPreferencesSettings: {
    savingKeys: ref(new Set()),
    sendShortcut: ref('enter'),
    myMessageSide: ref('right'),
    preferences: ref({ friend_request_policy: 'anyone' }),
  },
  NetworkSettings: { networkForceRelay: ref(false) },
  ThemeToggle: { icon: ref('sun'), name: ref('亮色'), label: ref('外观：亮色') },
}

/** As little as a tour gives: the schema's defaults, and a few demo values over them. */
const model = (view: TeachingView) => ({
  ...Object.fromEntries(
    Object.entries(teachingModelSchemas[view].fields).map(([name, value]) => [name, ref(value)]),
  ),
  ...supplied[view],
})

test('inside a tour the panels run on its data, and the talk key is set by its clicks and keys', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch')
  const scope = { id: 'tour', model } as unknown as TeachingScope
  const page = mount(() => Object.values(panels).map((panel) => h(panel as never, { showLabel: true })), {
    attachTo: document.body,
    global: {
      provide: { [teachingScopeKey as symbol]: scope },
      directives: { tooltip: {}, overflowTitle: {} },
    },
  })
  const [panel, select, key] = findTeachingElements(['voice-settings', 'voice-mode', 'voice-key'], 'tour')
  expect(panel!.contains(select!) && panel!.contains(key!)).toBe(true)

  key!.click()
  expect(recording.value).toBe(true)
  key!.dispatchEvent(new KeyboardEvent('keydown', { code: 'KeyT' }))
  expect(recordTalkKey).toHaveBeenCalledOnce()

  await page.get('[aria-label="外观：亮色"]').trigger('click')
  expect(page.text()).not.toContain('新手引导')
  expect(fetch).not.toHaveBeenCalled()
})
