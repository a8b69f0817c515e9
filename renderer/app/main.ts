import '@vostrala/tokens/tokens.css'
import '@vostrala/tokens/base.css'
import './page.css'
import { createApp } from 'vue'
import { createWebHashHistory } from 'vue-router'
import { overflowTitle, tooltip } from '../ui'
import { publicApi } from './api/families'
import App from './App.vue'
import { installDataLayer, startFeatureFlags } from './data'
import { blockStrayDrags } from './drag-blocker'
import { viewErrorHandler } from './errors'
import { runPreferenceMigrations } from './preference-migrations'
import { createAppRouter } from './router'
import { ensureSession } from './session'
import { initStats } from './stats'

runPreferenceMigrations()
// Pages come from files, which know no paths: the route stands behind the hash and survives a reload.
const appRouter = createAppRouter(createWebHashHistory())
const app = createApp(App)
app.config.errorHandler = viewErrorHandler
blockStrayDrags()
app.directive('overflow-title', overflowTitle).directive('tooltip', tooltip)
installDataLayer(app)
startFeatureFlags(app, () => publicApi.features())
initStats(appRouter)
// The first guard waits for it; asked for here, it goes to the server side by side with the features.
void ensureSession().catch(() => {})

app.use(appRouter).mount('#app')
// Only machines without Chinese fonts load files for it, and only after something is on screen.
void import('@vostrala/tokens/fonts.css')
