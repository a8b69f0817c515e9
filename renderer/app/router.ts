import { createRouter, createWebHashHistory } from 'vue-router'
import { installGuards } from './guards'
import { registerPushReceivers } from './push'
import { routes } from './routes'

/**
 * For code that runs outside views. Views take theirs from `useRouter`, so that a tour can give them its own.
 * Pages come from files, which know no paths: the route stands behind the hash and survives a reload.
 */
export const appRouter = createRouter({ history: createWebHashHistory(), routes })
installGuards(appRouter)

registerPushReceivers({
  openRoomPage(id) {
    const { name, params } = appRouter.currentRoute.value
    if (name !== 'room' || params.id !== String(id))
      appRouter.push({ name: 'room', params: { id } }).catch(() => {})
  },
})
