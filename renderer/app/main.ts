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

/** Loads the code of the first page: the events if somebody is still signed in, else the sign-in page. */
async function loadFirstView() {
  const { token } = await bridge().prefs.get()
  await (token ? EventsView() : LoginView())
}
// The first page needs both. They are requested here, so that they load at the same time as the feature flags.
void Promise.allSettled([ensureSession(), loadFirstView()])

/** If the first page is ready within this time, it is shown at once, without a flash of the start screen. */
const START_SCREEN_DELAY_MS = 100

// The guards check feature flags, so the router only starts after the first answer about them.
void ready.then(async () => {
  app.use(appRouter)
  await Promise.race([
    appRouter.isReady().catch(() => {}),
    new Promise((resolve) => setTimeout(resolve, START_SCREEN_DELAY_MS)),
  ])
  app.mount('#app')
  // These fonts slow every layout, so they come after the first. Only machines without Chinese fonts load the files.
  requestIdleCallback(() => void import('@vostrala/tokens/fonts.css'), { timeout: 200 })
})
