/*
 * Builds the application menu and replaces it when the user signs in or out. `installAppMenu`
 * keeps the last known sign-in state in its closure, and each installation builds a whole new menu
 * from it. Callers report later states through the returned `updateAppMenu`.
 */
import type { Menu, MenuItemConstructorOptions } from 'electron'
import type { ShellState } from '../../bridge'

const separator: MenuItemConstructorOptions = { type: 'separator' }

const macAppMenu = (name: string): MenuItemConstructorOptions => ({
  label: name,
  submenu: [
    { role: 'about', label: `关于${name}` },
    separator,
    { role: 'services', label: '服务' },
    separator,
    { role: 'hide', label: `隐藏${name}` },
    { role: 'hideOthers', label: '隐藏其他' },
    { role: 'unhide', label: '全部显示' },
    separator,
    { role: 'quit', label: `退出${name}` },
  ],
})

function buildAppMenu(options: {
  platform: NodeJS.Platform
  name: string
  signedIn: boolean
  openSocial: () => void
}): MenuItemConstructorOptions[] {
  // This menu is included only while the user is signed in, and its shortcut comes and goes with
  // it. The modifier is Cmd on macOS and Ctrl elsewhere.
  const social: MenuItemConstructorOptions = {
    label: '社交',
    submenu: [{ label: '展开社交栏', accelerator: 'CmdOrCtrl+Shift+M', click: options.openSocial }],
  }
  // macOS shows the first menu as the one of the application, so `macAppMenu` must stay in front.
  return [
    options.platform === 'darwin' ? macAppMenu(options.name) : { role: 'fileMenu' },
    ...(options.signedIn ? [social] : []),
    {
      label: '编辑',
      submenu: [
        { role: 'undo', label: '撤销' },
        { role: 'redo', label: '重做' },
        separator,
        { role: 'cut', label: '剪切' },
        { role: 'copy', label: '复制' },
        { role: 'paste', label: '粘贴' },
        { role: 'selectAll', label: '全选' },
      ],
    },
    {
      label: '视图',
      submenu: [
        { role: 'togglefullscreen', label: '进入全屏幕' },
        separator,
        { role: 'resetZoom', label: '实际大小' },
        { role: 'zoomIn', label: '放大' },
        { role: 'zoomOut', label: '缩小' },
      ],
    },
    {
      label: '窗口',
      submenu: [
        { role: 'minimize', label: '最小化' },
        { role: 'zoom', label: '缩放' },
      ],
    },
  ]
}

export type AppMenu = ReturnType<typeof installAppMenu>

export function installAppMenu(deps: {
  Menu: typeof Menu
  platform: NodeJS.Platform
  name: string
  openSocial: () => void
}) {
  let signedIn = false
  const install = () =>
    deps.Menu.setApplicationMenu(deps.Menu.buildFromTemplate(buildAppMenu({ ...deps, signedIn })))
  install()
  return {
    updateAppMenu(state: ShellState) {
      // Shell states also arrive for other reasons, and those must not rebuild the menu. After the
      // start with false, the states false, true, true lead to one new installation, at the first
      // true.
      if (state.signedIn === signedIn) return
      signedIn = state.signedIn
      install()
    },
  }
}
