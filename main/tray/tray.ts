import path from 'node:path'
import type { Menu, MenuItemConstructorOptions, NativeImage, Notification, Tray } from 'electron'
import type { ShellState, TrayCommand, TrayState } from '../../bridge'
import type { PreferencesStore } from '../preferences'
import type { RuntimeKind } from '../runtime/profile'
import { menuLabel } from './menu-label'
import { trayMenuModel, trayTooltip, type TrayCommandId, type TrayMenuEntry } from './model'

interface Deps {
  electron: {
    Tray: typeof Tray
    Menu: Pick<typeof Menu, 'buildFromTemplate'>
    Notification: typeof Notification
    nativeImage: { createFromPath: (path: string) => NativeImage }
  }
  platform: NodeJS.Platform
  preferences: Pick<PreferencesStore, 'getPreferences' | 'savePreferences'>
}

export interface TrayContext {
  /** The client's resources, which hold the folder `tray`. */
  resources: string
  kind: RuntimeKind
  actions: {
    open: () => void
    social: () => void
    /** Sends a command to the page, because only the page can carry it out. */
    command: (command: TrayCommand) => void
    quit: () => void
  }
}

/** The icon in the notification area or the menu bar. It opens the client again while the main window is hidden. */
export function createTrayService({ electron, platform, preferences }: Deps) {
  let tray: Tray | null = null
  let context: TrayContext | null = null
  let menu: Menu | null = null
  let trayState: TrayState | null = null
  let shellState: ShellState | null = null

  const isTrayReady = () => tray !== null && !tray.isDestroyed()

  function loadIcon(resources: string): NativeImage {
    const file = path.join(resources, 'tray', platform === 'win32' ? 'tray.ico' : 'trayTemplate.png')
    const image = electron.nativeImage.createFromPath(file)
    if (image.isEmpty()) throw new Error(`图标读不到或不是有效图片：${file}`)
    // The system tints a template image for light and dark menu bars.
    if (platform === 'darwin') image.setTemplateImage(true)
    return image
  }

  function run(id: TrayCommandId, { actions }: TrayContext) {
    if (id === 'toggle-mic' || id === 'open-room') actions.command(id)
    else actions[id]()
  }

  function menuItem(entry: TrayMenuEntry, within: TrayContext): MenuItemConstructorOptions {
    if (entry.kind === 'separator') return { type: 'separator' }
    const label = menuLabel(entry.label)
    return entry.kind === 'label' ? { label, enabled: false } : { label, click: () => run(entry.id, within) }
  }

  function rebuild() {
    if (!tray || !context || tray.isDestroyed()) return
    const within = context
    const entries = trayMenuModel(trayState, shellState)
    menu = electron.Menu.buildFromTemplate(entries.map((entry) => menuItem(entry, within)))
    tray.setToolTip(trayTooltip(trayState, within.kind, process.pid))
    // With a menu attached, macOS would open it on the left click too.
    if (platform !== 'darwin') tray.setContextMenu(menu)
  }

  function destroyTray() {
    if (isTrayReady()) tray!.destroy()
    tray = null
    context = null
    menu = null
    trayState = null
  }

  return {
    isTrayReady,
    destroyTray,

    /** Creates the icon. Returns whether there is one now. Without it, the main window closes instead of hiding. */
    createTray(given: TrayContext): boolean {
      if (platform === 'linux') return false
      if (isTrayReady()) return true
      try {
        const created = new electron.Tray(loadIcon(given.resources))
        tray = created
        context = given
        created.on('click', () => given.actions.open())
        if (platform === 'darwin')
          created.on('right-click', () => created.popUpContextMenu(menu ?? undefined))
        rebuild()
        return true
      } catch (error) {
        console.warn('[client] 托盘创建失败，关窗口将退回「直接关闭」', error)
        destroyTray()
        return false
      }
    },

    setTrayState(next: TrayState) {
      trayState = next
      rebuild()
    },

    setTrayShellState(next: ShellState) {
      if (shellState?.signedIn === next.signedIn) return
      shellState = next
      rebuild()
    },

    /** Tells the user where the closed window has gone. This happens only once in each installation. */
    showTrayHintOnce() {
      if (preferences.getPreferences().trayHintShown || !electron.Notification.isSupported()) return
      preferences.savePreferences({ trayHintShown: true })
      const place = platform === 'darwin' ? '菜单栏' : '通知区'
      new electron.Notification({
        title: '沃斯拉还在后台运行',
        body: `点${place}的图标可以打开窗口。`,
      }).show()
    },
  }
}
