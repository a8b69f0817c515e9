import path from 'node:path'
import vue from '@vitejs/plugin-vue'
import { debugIdPlugin } from '@vostrala/obs/debug-id-plugin'
import { site } from '@vostrala/site'
import { defineConfig, type Plugin } from 'vite'

const pages = path.join(import.meta.dirname, 'renderer')

/**
 * The first script imports the `index.ts` of these folders, and takes from it only what it uses: without this rule,
 * everything else that they export would come along, although only lazy views need it. So no module here, and no
 * component, may do anything by being imported; the rule would drop it.
 */
const unusedIsLeftOut = /\.vue$|\/renderer\/(ui|people|voice|seat|membership|rooms\/gate)\//

/** The main window waits for the platform's first answer: the connection is made while its script still loads. */
const preconnect: Plugin = {
  name: 'vostrala:preconnect',
  apply: 'build',
  transformIndexHtml: (_html, page) =>
    page.path === '/index.html'
      ? [{ tag: 'link', attrs: { rel: 'preconnect', href: site.apiOrigin, crossorigin: true } }]
      : [],
}

export default defineConfig({
  root: pages,
  // Pages are loaded from files, so every address in them is relative.
  base: './',
  plugins: [vue(), debugIdPlugin(), preconnect],
  build: {
    outDir: path.join(import.meta.dirname, 'out/renderer'),
    emptyOutDir: true,
    target: 'chrome140',
    sourcemap: true,
    // The media client is one piece of this size, and loads only in a room.
    chunkSizeWarningLimit: 700,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      treeshake: { moduleSideEffects: [{ test: unusedIsLeftOut, sideEffects: false }] },
      input: {
        main: path.join(pages, 'index.html'),
        'notification-card': path.join(pages, 'notification-card.html'),
        notifications: path.join(pages, 'notifications.html'),
        'voice-widget': path.join(pages, 'voice-widget.html'),
      },
    },
  },
})
