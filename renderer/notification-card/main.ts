import '@vostrala/tokens/fonts.css'
import '@vostrala/tokens/tokens.css'
import '@vostrala/tokens/base.css'
import { createApp } from 'vue'
import NotificationCard from './NotificationCard.vue'

createApp(NotificationCard, { bridge: window.notificationCard }).mount('#app')
