import { computed, onScopeDispose, shallowRef } from 'vue'
import { useLatest } from '../../../core/data'
import { defaultAudioDevice, inputDevice, outputDevice } from '../../../voice'

// Ids that the browser itself uses. The same devices are also in the list under their own ids.
const aliases = ['', 'default', 'communications']

/** The machine's microphones and speakers. Before the user has allowed the microphone they have no names. */
export function useAudioDevices() {
  const devices = shallowRef<MediaDeviceInfo[]>([])
  const latest = useLatest()

  async function readDevices() {
    const run = latest.begin()
    const found = await navigator.mediaDevices.enumerateDevices().catch(() => [])
    if (!run.aborted) devices.value = found
  }
  void readDevices()
  navigator.mediaDevices.addEventListener('devicechange', readDevices)
  onScopeDispose(() => navigator.mediaDevices.removeEventListener('devicechange', readDevices))

  const optionsOf = (kind: MediaDeviceKind, otherwise: string) =>
    computed(() => [
      { value: defaultAudioDevice, label: '系统默认' },
      ...devices.value
        .filter((device) => device.kind === kind && !aliases.includes(device.deviceId))
        .map(({ deviceId, label }, index) => ({
          value: deviceId,
          label: label || `${otherwise} ${index + 1}`,
        })),
    ])
  const inputOptions = optionsOf('audioinput', '麦克风')
  const outputOptions = optionsOf('audiooutput', '扬声器')

  const shown = (options: typeof inputOptions, chosen: typeof inputDevice) =>
    computed(() =>
      options.value.some(({ value }) => value === chosen.value) ? chosen.value : defaultAudioDevice,
    )

  return {
    readDevices,
    needsPermission: computed(() =>
      devices.value.some(({ kind, label }) => kind.startsWith('audio') && !label),
    ),
    inputOptions,
    outputOptions,
    shownInput: shown(inputOptions, inputDevice),
    shownOutput: shown(outputOptions, outputDevice),
  }
}
