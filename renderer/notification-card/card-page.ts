import { createApp } from 'vue'
import type { NotificationCardBridge } from '../../bridge/notification-card'
import NotificationCard from './NotificationCard.vue'
import { startPage } from './start-page'

/** The bridge script defines this before the page starts. */
declare const notificationCard: NotificationCardBridge

startPage(createApp(NotificationCard, { bridge: notificationCard }))
