/*
 * Mounts the gallery in a browser and puts a small bridge in place of the shell's before the app
 * is created. The address chooses the theme: light if it says theme=light, otherwise dark.
 */
import '@vostrala/tokens/tokens.css'
import '@vostrala/tokens/base.css'
import '@vostrala/tokens/fonts.css'
import { createApp } from 'vue'
import type { MainWindowBridge } from '../../bridge'
import { installDataLayer } from '../../renderer/core/data'
import { applyTheme, overflowTitle, tooltip } from '../../renderer/ui'
import Gallery from './Gallery.vue'

const theme = new URLSearchParams(location.search).get('theme') === 'light' ? 'light' : 'dark'

// The gallery runs without the shell. This part of its bridge only lets the maximize button change its looks.
let maximized = false
let onMaximized = (_now: boolean) => {}
window.vostrala = {
  window: {
    isMaximized: async () => maximized,
    onMaximizedChange: (listener: (now: boolean) => void) => {
      onMaximized = listener
      return () => {}
    },
    // The assignment's value is the new state, so from false the listener gets true.
    toggleMaximize: () => onMaximized((maximized = !maximized)),
  },
} as unknown as MainWindowBridge

const app = createApp(Gallery)
installDataLayer(app)
app.directive('tooltip', tooltip).directive('overflow-title', overflowTitle).mount('#app')
applyTheme(theme)
