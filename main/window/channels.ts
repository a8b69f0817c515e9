import type { IpcRegistry } from '../ipc/registry'

/** Where the window buttons of macOS go for a title bar of the page's own height; null leaves them. */
function titleBarButtonPosition(height: unknown) {
  if (typeof height !== 'number' || !(height >= 28 && height <= 96)) return null
  return { x: 14, y: Math.round((height - 12) / 2) }
}

/** The title bar's buttons; each acts on the window that holds the page. */
export function serveWindowChannels(registry: IpcRegistry, platform: NodeJS.Platform) {
  registry.on('window:set-titlebar-height', {
    from: 'window',
    read: (height) => [height as number],
    run: ([height], { window }) => {
      const position = titleBarButtonPosition(height)
      if (platform !== 'darwin' || !position || !window) return
      const now = window.getWindowButtonPosition()
      if (now?.x !== position.x || now.y !== position.y) window.setWindowButtonPosition(position)
    },
  })
  registry.on('window:minimize', { from: 'window', run: (_args, { window }) => window?.minimize() })
  registry.on('window:close', { from: 'window', run: (_args, { window }) => window?.close() })
  registry.on('window:toggle-maximize', {
    from: 'window',
    run: (_args, { window }) => (window?.isMaximized() ? window.unmaximize() : window?.maximize()),
  })
  registry.handle('window:is-maximized', {
    from: 'window',
    otherwise: () => false,
    run: (_args, { window }) => window?.isMaximized() ?? false,
  })
}
