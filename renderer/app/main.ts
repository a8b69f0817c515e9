import '@vostrala/tokens/tokens.css'
import { createApp } from 'vue'
import { createRouter, createWebHashHistory } from 'vue-router'
import App from './App.vue'
import { routes } from './routes'

// Pages come from files, which know no paths: the route stands behind the hash and survives a reload.
const router = createRouter({ history: createWebHashHistory(), routes })
createApp(App).use(router).mount('#app')
