import { EventEmitter } from 'node:events'
import type { Notification as ElectronNotification, NotificationConstructorOptions } from 'electron'
import { createEvent } from './events'
import { completeClass } from './missing'
import { record } from './record'
import { tell } from './settings'

export class Notification
  extends EventEmitter
  implements Pick<ElectronNotification, 'show' | 'close' | 'title' | 'body' | 'silent'>
{
  readonly title: string
  readonly body: string
  readonly silent: boolean

  static isSupported(this: void) {
    return record.notificationsSupported
  }

  constructor({ title = '', body = '', silent = false }: NotificationConstructorOptions = {}) {
    super()
    this.title = title
    this.body = body
    this.silent = silent
  }

  show() {
    if (!record.notifications.includes(this)) record.notifications.push(this)
    tell(`Notification: ${this.title} ${this.body}`)
    queueMicrotask(() => this.emit('show', createEvent({})))
  }

  close() {
    const at = record.notifications.indexOf(this)
    if (at < 0) return
    record.notifications.splice(at, 1)
    queueMicrotask(() => this.emit('close', createEvent({})))
  }
}

completeClass('Notification', Notification)
