import { createApp } from 'vue'
import type { NotificationViewBridge } from '../../bridge/notification-view'
import NotificationView from './NotificationView.vue'
import { startPage } from './start-page'

/** The bridge script defines this before the page starts. */
declare const notificationView: NotificationViewBridge

startPage(createApp(NotificationView, { bridge: notificationView }))
