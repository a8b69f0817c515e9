import { contextBridge, ipcRenderer } from 'electron'
import { NotificationViewChannels } from './channels'
import { createBinder } from './transport'

const { request, send, subscribe } = createBinder(ipcRenderer)

const notificationView = {
  snapshot: request(NotificationViewChannels.snapshot),
  onState: subscribe(NotificationViewChannels.state),
  onPointer: subscribe(NotificationViewChannels.pointer),
  ready: send(NotificationViewChannels.ready),
  open: send(NotificationViewChannels.open),
  dismiss: send(NotificationViewChannels.dismiss),
  hover: send(NotificationViewChannels.hover),
  interactive: send(NotificationViewChannels.interactive),
}

export type NotificationViewBridge = typeof notificationView

if (window.top === window) contextBridge.exposeInMainWorld('notificationView', notificationView)
