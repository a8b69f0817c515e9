import { contextBridge, ipcRenderer } from 'electron'
import { VoiceWidgetChannels } from './channels'
import { createBinder } from './transport'

const { request, subscribe } = createBinder(ipcRenderer)

const voiceWidget = {
  snapshot: request(VoiceWidgetChannels.snapshot),
  onState: subscribe(VoiceWidgetChannels.state),
}

export type VoiceWidgetBridge = typeof voiceWidget

contextBridge.exposeInMainWorld('voiceWidget', voiceWidget)
