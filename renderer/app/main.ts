import '@vostrala/tokens/tokens.css'
import '@vostrala/tokens/base.css'
import './page.css'
import { createApp } from 'vue'
import { overflowTitle, tooltip } from '../ui'
import { publicApi } from './api/families'
import App from './App.vue'
import { accountEpoch, installDataLayer, startFeatureFlags } from './data'
import { blockStrayDrags } from './drag-blocker'
import { viewErrorHandler } from './errors'
import { runPreferenceMigrations } from './preference-migrations'
import { appRouter } from './router'
import { ensureSession } from './session'
import { initStats } from './stats'

runPreferenceMigrations()
const app = createApp(App)
app.config.errorHandler = viewErrorHandler
blockStrayDrags()
app.directive('overflow-title', overflowTitle).directive('tooltip', tooltip)
installDataLayer(app)
const { ready } = startFeatureFlags(app, accountEpoch, () => publicApi.features())
initStats(appRouter)
// The first guard waits for it; asked for here, it goes to the server side by side with the features.
void ensureSession().catch(() => {})

// The first guards ask for features, so the router starts with the first answer.
void ready.then(() => {
  app.use(appRouter).mount('#app')
  // Only machines without Chinese fonts load files for it, and only after something is on screen.
  void import('@vostrala/tokens/fonts.css')
})
