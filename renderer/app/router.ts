import { createRouter, createWebHashHistory } from 'vue-router'
import { installGuards } from './guards'
import { routes } from './routes'

/**
 * The router for code outside views. Views call `useRouter`, so that a guided tour can give them its own router. The
 * route stands after the `#`, because the page is loaded from a file: another path would not survive a reload.
 */
export const appRouter = createRouter({ history: createWebHashHistory(), routes })
installGuards(appRouter)
