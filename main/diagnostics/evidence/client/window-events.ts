/*
 * Turns Electron's window and power events into short notes for the `note` callback. Existing
 * windows are hooked at once and later ones through the creation event, so this must run once, or
 * events are noted twice.
 */
import type { App, BrowserWindow, PowerMonitor } from 'electron'

type Note = (kind: string, fields?: Record<string, unknown>) => void

function watchWindowDiagnostics(window: BrowserWindow, note: Note) {
  window.on('unresponsive', () => note('renderer_unresponsive'))
  window.on('responsive', () => note('renderer_responsive'))
  // A reason with characters other than lowercase letters and hyphens becomes `unknown`: `oom`
  // passes, `Out of memory` doesn't.
  window.webContents.on('render-process-gone', (_event, { exitCode, reason }) =>
    note('renderer_exit', { exit_code: exitCode, reason: /^[a-z-]+$/.test(reason) ? reason : 'unknown' }),
  )
}

/** Notes when a page hangs or crashes, and when the machine sleeps. This explains gaps in a room's history. */
export function watchWindowsAndPower(
  deps: { app: Pick<App, 'on'>; windows: () => BrowserWindow[]; power: Pick<PowerMonitor, 'on'> },
  note: Note,
) {
  for (const window of deps.windows()) watchWindowDiagnostics(window, note)
  deps.app.on('browser-window-created', (_event, window) => watchWindowDiagnostics(window, note))
  deps.power.on('suspend', () => note('system_suspend'))
  deps.power.on('resume', () => note('system_resume'))
}
