import type { App, BrowserWindow, PowerMonitor } from 'electron'

type Note = (kind: string, fields: Record<string, unknown>) => void

/** Hanging and dying pages, and the machine's sleep, explain gaps in a room's history. */
export function watchWindowsAndPower(
  deps: { app: Pick<App, 'on'>; windows: () => BrowserWindow[]; power: Pick<PowerMonitor, 'on'> },
  note: Note,
) {
  const watch = (window: BrowserWindow) => {
    window.on('unresponsive', () => note('renderer_unresponsive', {}))
    window.on('responsive', () => note('renderer_responsive', {}))
    window.webContents.on('render-process-gone', (_event, { exitCode, reason }) =>
      note('renderer_exit', {
        exit_code: exitCode,
        reason: /^[a-z-]+$/.test(reason) ? reason : 'unknown',
      }),
    )
  }
  for (const window of deps.windows()) watch(window)
  deps.app.on('browser-window-created', (_event, window) => watch(window))
  deps.power.on('suspend', () => note('system_suspend', {}))
  deps.power.on('resume', () => note('system_resume', {}))
}
