export { createNotifications } from './center'
export { serveNotificationCards, serveNotifications } from './channels'
