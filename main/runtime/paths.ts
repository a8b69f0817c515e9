import path from 'node:path'

// The build puts everything beside each other: out/main, out/bridge, out/renderer.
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

/** For the Dock, where the shell's bare binary would show its own; a packaged client carries this one. */
export const clientIcon = path.join(path.dirname(output), 'build/icon.png')

/** Icons and native modules: packaged beside the archive, in the repository under `resources/`. */
export const clientResources = (isPackaged: boolean) =>
  isPackaged ? process.resourcesPath : path.join(path.dirname(output), 'resources')
