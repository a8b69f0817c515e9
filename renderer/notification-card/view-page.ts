import { createApp } from 'vue'
import type { NotificationViewBridge } from '../../bridge/notification-view'
import NotificationView from './NotificationView.vue'
import { startPage } from './start-page'

/** Put there by the bridge script before the page starts. */
declare const notificationView: NotificationViewBridge

startPage(createApp(NotificationView, { bridge: notificationView }))
