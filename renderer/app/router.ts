import { createRouter, createWebHashHistory } from 'vue-router'
import { installGuards } from './guards'
import { routes } from './routes'

/**
 * For code that runs outside views. Views take theirs from `useRouter`, so that a tour can give them its own.
 * Pages come from files, which know no paths: the route stands behind the hash and survives a reload.
 */
export const appRouter = createRouter({ history: createWebHashHistory(), routes })
installGuards(appRouter)
