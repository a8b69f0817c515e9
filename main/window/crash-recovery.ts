import type { BrowserWindow, Dialog } from 'electron'

/** If a reloaded page crashes within this time, the user is asked before the next reload. */
const AT_ONCE_MS = 30_000

interface Deps {
  dialog: Pick<Dialog, 'showMessageBox'>
  isQuitting: () => boolean
  load: () => void
  show: () => void
}

/** A crashed page leaves a blank window without even a title bar, so it is loaded again. */
export function recoverFromCrashes(window: BrowserWindow, deps: Deps) {
  let reloadedAt = -Infinity
  const isWanted = () => !window.isDestroyed() && !deps.isQuitting()

  async function recover() {
    if (!isWanted()) return
    if (performance.now() - reloadedAt < AT_ONCE_MS) {
      deps.show()
      const { response } = await deps.dialog.showMessageBox(window, {
        type: 'error',
        title: '沃斯拉',
        message: '页面连续崩溃，未能自动恢复。',
        detail: '可能是内存不足。请关闭一些程序后重新加载。',
        buttons: ['重新加载', '关闭窗口'],
        defaultId: 0,
        cancelId: 1,
      })
      if (!isWanted()) return
      // `close` may just hide the window in the tray. The next time, the user must get a new window.
      if (response !== 0) return window.destroy()
    }
    reloadedAt = performance.now()
    deps.load()
  }

  // Loading a page directly in this event can crash the main process, too.
  window.webContents.on('render-process-gone', () => setTimeout(() => void recover()))
}
