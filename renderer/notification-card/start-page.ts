/*
 * Loads the shared styles, mounts the given app on `#app` and unmounts it at `pagehide`.
 */
import '@vostrala/tokens/fonts.css'
import '@vostrala/tokens/tokens.css'
import '@vostrala/tokens/base.css'
import './page.css'
import type { App } from 'vue'

export function startPage(app: App) {
  app.mount('#app')
  addEventListener('pagehide', () => app.unmount(), { once: true })
}
