import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { bridge } from '../../../core/bridge'
import { useLatest } from '../../../core/data'
import {
  defaultAudioDevice,
  gateMode,
  gateThreshold,
  inputVolume,
  isPushToTalk,
  loadVoiceProcessor,
  MICROPHONE_DENIED,
  micConstraints,
  noiseSuppression,
  pushToTalkSuspended,
  useVoice,
  voiceErrorText,
  voiceKeyRevision,
  voiceProcessingConfig,
  type MicTest,
  type VoiceLevel,
} from '../../../voice'
import type { useAudioDevices } from './audio-devices'

/** Throws an error if the client may not use the microphone. The operating system asks the user only the first time. */
async function requireMicrophone() {
  if (!(await bridge().app.askMicrophone())) throw new Error(MICROPHONE_DENIED)
}

/** The present voice processing. Null if the microphone would always send, because there is nothing to test then. */
function testConfig() {
  const config = voiceProcessingConfig()
  return config?.gate === 'off' && config.transmit === undefined ? null : config
}

/*
 * idle               the user starts the test                                        → starting
 * starting           the microphone is open                                          → running
 * starting           the microphone can't be opened, or there is nothing to test     → idle
 * starting, running  another microphone or other capture options are chosen          → starting again
 * starting, running  free talk is chosen, the talk key is lost, or the panel closes  → idle
 */
export function useMicrophoneTest({ shownInput, needsPermission, readDevices }: Devices) {
  const voice = useVoice()
  const error = ref('')
  const unlocking = ref(false)
  const testStarting = ref(false)
  const testing = ref(false)
  const testLevel = shallowRef<VoiceLevel | null>(null)
  const unprocessed = ref(false)
  let test: MicTest | undefined
  /** Aborted by every start and stop. A start that finds itself aborted closes the microphone that it has opened. */
  const latest = useLatest()

  function constraints() {
    const device = shownInput.value
    // With `ideal`, the browser would prefer the system's default device to the chosen one.
    const deviceId = device === defaultAudioDevice ? { ideal: device } : { exact: device }
    return { ...micConstraints(), deviceId }
  }

  async function start() {
    const run = latest.begin()
    const isCurrent = () => !run.aborted
    testStarting.value = true
    unprocessed.value = false
    error.value = ''
    try {
      await requireMicrophone()
      const { startMicTest } = await loadVoiceProcessor()
      const config = testConfig()
      if (!isCurrent() || !config) return
      const started = await startMicTest(constraints(), config, {
        onLevel: (level) => isCurrent() && (testLevel.value = level),
        onUnavailable: () => isCurrent() && (unprocessed.value = true),
      })
      if (!isCurrent()) return void started.stop()
      test = started
      testing.value = true
      // The settings may have changed while the microphone was opened, so the test gets the present ones.
      configure()
      if (needsPermission.value) void readDevices()
    } catch (failure) {
      if (isCurrent()) error.value = voiceErrorText(failure)
    } finally {
      if (isCurrent()) testStarting.value = false
    }
  }

  function stop() {
    latest.end()
    void test?.stop()
    test = undefined
    testStarting.value = testing.value = false
    testLevel.value = null
  }

  function configure() {
    const config = testConfig()
    if (config) test?.setConfig(config)
    else stop()
  }

  const testDisabled = computed(
    () =>
      testStarting.value ||
      (!testing.value &&
        isPushToTalk() &&
        (pushToTalkSuspended.value || voice.pushToTalkAvailability !== 'ready')),
  )

  function toggleTest() {
    if (testing.value) stop()
    else if (!testDisabled.value) void start()
  }

  async function unlockLabels() {
    if (unlocking.value) return
    unlocking.value = true
    error.value = ''
    try {
      await requireMicrophone()
      const capture = await navigator.mediaDevices.getUserMedia({ audio: true })
      for (const track of capture.getTracks()) track.stop()
      await readDevices()
    } catch (failure) {
      error.value = voiceErrorText(failure)
    } finally {
      unlocking.value = false
    }
  }

  watch([gateMode, gateThreshold, noiseSuppression, inputVolume], configure)
  // The permission to send expires after a moment. Each report about the talk key renews it.
  watch(voiceKeyRevision, () => isPushToTalk() && configure())
  watch(
    () => voice.pushToTalkAvailability,
    (_now, before) => isPushToTalk() && before === 'ready' && stop(),
  )
  // When one of these two settings changes, the microphone must be opened again.
  watch([shownInput, () => noiseSuppression.value === 'standard'], () => {
    if (!testing.value && !testStarting.value) return
    stop()
    void start()
  })
  onScopeDispose(stop)

  return {
    error,
    unlocking,
    unlockLabels,
    testStarting,
    testing,
    testLevel,
    unprocessed,
    testDisabled,
    toggleTest,
  }
}

type Devices = ReturnType<typeof useAudioDevices>
