import { RoomEvent } from 'livekit-client'
import { watch } from 'vue'
import { defaultAudioDevice, inputDevice, outputDevice } from '../preferences/settings'
import type { Link } from './link'
import type { Microphone } from './microphone'

/** Keeps the media room on the microphone and the speakers that the user chose. */
export function followDevices({ room, on, state, isCurrent, notify }: Link, microphone: Microphone) {
  const isConnected = () => isCurrent() && state.status === 'connected'
  let latestOutput = 0
  let outputChain = Promise.resolve()

  function switchOutput() {
    if (!isConnected()) return
    const own = ++latestOutput
    const isWanted = () => isConnected() && own === latestOutput
    outputChain = outputChain.then(async () => {
      try {
        if (isWanted()) await room.switchActiveDevice('audiooutput', outputDevice.value || defaultAudioDevice)
      } catch {
        if (isWanted()) notify('切换扬声器失败')
      }
    })
  }

  async function switchInput() {
    if (!isConnected()) return
    try {
      await room.switchActiveDevice('audioinput', inputDevice.value || defaultAudioDevice)
    } catch {
      if (!isCurrent()) return
      notify('切换麦克风失败')
      microphone.closeIfDead()
    }
  }

  watch(inputDevice, switchInput)
  watch(outputDevice, switchOutput)
  on(RoomEvent.MediaDevicesChanged, switchOutput)
  return { switchOutput }
}
