import { computed, ref, shallowRef } from 'vue'
import type { UpdateState } from '../../../bridge'
import { installerFor, installsItself, type ClientRelease, type Machine } from './release'

/** The result of the last completed check, with the data that is needed to judge it. */
interface Finding {
  release: ClientRelease
  machine: Machine
  /** The version that the user has chosen to skip. */
  skippedVersion: string | null
  /** Whether the release is from the internal channel although the client follows another channel. */
  useInternalFeed: boolean
}

export const finding = shallowRef<Finding | null>(null)

export const updateChecking = ref(false)
export const updateCheckError = ref<string | null>(null)
/** The state of the main process's download, as last reported. */
export const updaterState = shallowRef<UpdateState | null>(null)
/** Whether the update notice is shown. */
export const updateDialogOpen = ref(false)

export const updateRelease = computed(() => finding.value?.release ?? null)
export const updateMandatory = computed(() => updateRelease.value?.mandatory === true)

/** Whether a newer version should be offered to the user. */
export const updateAvailable = computed(() => {
  if (!finding.value) return false
  const { release, skippedVersion } = finding.value
  const { mandatory, update_available: newer, latest } = release
  return mandatory || (newer && latest !== null && latest.version !== skippedVersion)
})

export const updateInstallerArtifact = computed(
  () => finding.value && installerFor(finding.value.release, finding.value.machine),
)

/** Whether the client can download and install the release itself. */
export const canAutoUpdate = computed(
  () =>
    finding.value !== null &&
    updaterState.value?.status !== 'unsupported' &&
    installsItself(finding.value.release, finding.value.machine),
)

export const updateDownloading = computed(() => updaterState.value?.status === 'downloading')
export const updateDownloaded = computed(() => updaterState.value?.status === 'downloaded')
export const updatePercent = computed(() =>
  Math.min(100, Math.max(0, Math.round(updaterState.value?.percent ?? 0))),
)
