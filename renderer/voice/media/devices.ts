import { RoomEvent } from 'livekit-client'
import { watch } from 'vue'
import { useLatest } from '../../core/data'
import { defaultAudioDevice, inputDevice, outputDevice } from '../preferences/settings'
import type { Link } from './link'
import type { Microphone } from './microphone'

/** Keeps the media room on the microphone and the speakers that the user chose. */
export function followDevices({ room, on, state, isCurrent, notice }: Link, microphone: Microphone) {
  const isConnected = () => isCurrent() && state.status === 'connected'
  const latestOutput = useLatest()
  let outputChain = Promise.resolve()

  function switchOutput() {
    if (!isConnected()) return
    const run = latestOutput.begin()
    const isWanted = () => isConnected() && !run.aborted
    outputChain = outputChain.then(async () => {
      const failed = notice.attempt('切换扬声器失败')
      try {
        if (isWanted()) await room.switchActiveDevice('audiooutput', outputDevice.value || defaultAudioDevice)
      } catch (failure) {
        // `NotFoundError` means that the chosen device isn't plugged in. The next change of devices tries it again.
        if (isWanted() && (failure as Error).name !== 'NotFoundError') failed(null)
      }
    })
  }

  async function switchInput() {
    if (!isConnected()) return
    const failed = notice.attempt('切换麦克风失败')
    try {
      await room.switchActiveDevice('audioinput', inputDevice.value || defaultAudioDevice)
    } catch {
      if (!isCurrent()) return
      failed(null)
      microphone.closeIfDead()
    }
  }

  watch(inputDevice, switchInput)
  watch(outputDevice, switchOutput)
  on(RoomEvent.MediaDevicesChanged, switchOutput)
  return { switchOutput }
}
