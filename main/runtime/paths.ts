import path from 'node:path'

// The build's output folder, which contains the folders `main`, `bridge` and `renderer`.
const output = path.dirname(import.meta.dirname)

export const mainScript = path.join(output, 'main/main.js')

export const bridgeScript = (name: 'main-window' | 'notification-card' | 'voice-widget') =>
  path.join(output, 'bridge', `${name}.cjs`)

/** The pages with their scripts, styles and pictures: the only files that a page may load. */
export const pagesFolder = path.join(output, 'renderer')

export const PAGE_FILES = [
  'index.html',
  'notification-card.html',
  'notifications.html',
  'voice-widget.html',
] as const

export const pageFile = (page: (typeof PAGE_FILES)[number]) => path.join(pagesFolder, page)

/** The icon for the Dock, set only if the client isn't packaged: the Dock would then show the shell's own icon. */
export const clientIcon = path.join(path.dirname(output), 'build/icon.png')

/** The folder of icons and native modules: beside the archive if the client is packaged, else in the repository. */
export const clientResources = (isPackaged: boolean) =>
  isPackaged ? process.resourcesPath : path.join(path.dirname(output), 'resources')
