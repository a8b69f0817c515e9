import { createRouter, type RouterHistory } from 'vue-router'
import { installGuards } from './guards'
import { registerPushReceivers } from './push'
import { routes } from './routes'

export function createAppRouter(history: RouterHistory) {
  const router = createRouter({ history, routes })
  installGuards(router)
  registerPushReceivers({
    openRoomPage: (id) => void router.push({ name: 'room', params: { id } }),
  })
  return router
}
