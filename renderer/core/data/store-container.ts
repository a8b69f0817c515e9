import { createPinia } from 'pinia'

/** The page's one store container; stores that are used outside components are taken from it. */
export const storeContainer = createPinia()
