import { contextBridge, ipcRenderer } from 'electron'
import { NotificationCardChannels } from './channels'
import { createBinder } from './transport'

const { request, send, subscribe } = createBinder(ipcRenderer)

const notificationCard = {
  snapshot: request(NotificationCardChannels.snapshot),
  onState: subscribe(NotificationCardChannels.state),
  ready: send(NotificationCardChannels.ready),
  resize: send(NotificationCardChannels.resize),
  open: send(NotificationCardChannels.open),
  dismiss: send(NotificationCardChannels.dismiss),
  hover: send(NotificationCardChannels.hover),
}

export type NotificationCardBridge = typeof notificationCard

if (window.top === window) contextBridge.exposeInMainWorld('notificationCard', notificationCard)
