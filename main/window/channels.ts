import type { IpcRegistry } from '../ipc/registry'

/** Returns the place of macOS' window buttons in a title bar of this height. Null if the height isn't valid. */
function titleBarButtonPosition(height: unknown) {
  if (typeof height !== 'number' || !(height >= 28 && height <= 96)) return null
  return { x: 14, y: Math.round((height - 12) / 2) }
}

/** Serves the buttons in the page's title bar. Each acts on the window that shows the page. */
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
