import '@vostrala/tokens/tokens.css'
import '@vostrala/tokens/base.css'
import './page.css'
import { createApp } from 'vue'
import { EventsView } from '../clubs'
import { bridge } from '../core/bridge'
import { installDataLayer, startFeatureFlags } from '../core/data'
import { viewErrorHandler } from '../core/errors'
import { runPreferenceMigrations } from '../core/preference-migrations'
import { ensureSession } from '../core/session'
import { LoginView } from '../login'
import {
  dropStrayClicks,
  markFileChoice,
  overflowTitle,
  returnLostFocus,
  tooltip,
  windowVisible,
} from '../ui'
import App from './App.vue'
import { blockStrayDrags } from './drag-blocker'
import { appRouter } from './router'
import { initStats } from './stats'

runPreferenceMigrations()
const app = createApp(App)
app.config.errorHandler = viewErrorHandler
blockStrayDrags()
dropStrayClicks()
returnLostFocus()
markFileChoice()
app.directive('overflow-title', overflowTitle).directive('tooltip', tooltip)
installDataLayer(app)
const { ready } = startFeatureFlags(app, windowVisible)
initStats(appRouter)

/** Whoever was signed in when the client was closed goes on with the events. */
async function loadFirstView() {
  const { token } = await bridge().prefs.get()
  await (token ? EventsView() : LoginView())
}
// The first page waits for these too; asked for here, they come side by side with the features.
void Promise.allSettled([ensureSession(), loadFirstView()])

/** A first page that comes within this time is drawn at once, without the start screen flashing before it. */
const START_SCREEN_DELAY_MS = 100

// The first guards ask for features, so the router starts with the first answer.
void ready.then(async () => {
  app.use(appRouter)
  await Promise.race([
    appRouter.isReady().catch(() => {}),
    new Promise((resolve) => setTimeout(resolve, START_SCREEN_DELAY_MS)),
  ])
  app.mount('#app')
  // Only machines without Chinese fonts load files for these, and they slow every layout: the first goes without.
  requestIdleCallback(() => void import('@vostrala/tokens/fonts.css'), { timeout: 200 })
})
