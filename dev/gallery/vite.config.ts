/*
 * Serves this folder with support for Vue components; startGallery replaces the cache folder by
 * its own.
 */
import path from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'

export default defineConfig({
  root: import.meta.dirname,
  cacheDir: path.join(import.meta.dirname, '../../node_modules/.vite-gallery'),
  plugins: [vue()],
})
