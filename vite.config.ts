import path from 'node:path'
import vue from '@vitejs/plugin-vue'
import { debugIdPlugin } from '@vostrala/obs/debug-id-plugin'
import { site } from '@vostrala/site'
import { defineConfig, type Plugin } from 'vite'

const pages = path.join(import.meta.dirname, 'renderer')

/**
 * The first script uses only a part of what the `index.ts` of these folders exports. Without this rule, it would also
 * contain everything else, which only lazy views need. Modules whose exports aren't used are left out, so no component
 * and no module in these folders may do anything just by being imported.
 */
const unusedIsLeftOut = /\.vue$|\/renderer\/(ui|people|voice|seat|membership|rooms\/gate)\//

/** Connects to the platform while the main window's script is still loading: the window waits for the first answer. */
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
    // Prevents a warning about the media client, a single chunk of about this size. It is loaded only in a room.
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
