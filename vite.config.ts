import path from 'node:path'
import { debugIdPlugin } from '@vostrala/obs/debug-id-plugin'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'

const pages = path.join(import.meta.dirname, 'renderer')

export default defineConfig({
  root: pages,
  // Pages are loaded from files, so every address in them is relative.
  base: './',
  plugins: [vue(), debugIdPlugin()],
  build: {
    outDir: path.join(import.meta.dirname, 'out/renderer'),
    emptyOutDir: true,
    target: 'chrome140',
    sourcemap: true,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: {
        main: path.join(pages, 'index.html'),
        'notification-card': path.join(pages, 'notification-card.html'),
        notifications: path.join(pages, 'notifications.html'),
        'voice-widget': path.join(pages, 'voice-widget/index.html'),
      },
    },
  },
})
