import type { AboutPanelOptionsOptions, Rectangle } from 'electron'
import type { Menu } from './menu'
import type { Notification } from './notification'
import type { Tray } from './tray'

export interface OpenDialog {
  kind: 'message' | 'open' | 'save' | 'error'
  title: string
  message: string
  detail: string
  buttons: string[]
  /** Where a file dialog opens, with the name that it proposes. */
  path: string
  parent: number | null
  answer(answer: string | string[] | null): void
}

/** What only an operating system would show or do. Tests read it through the desktop; nothing here acts by itself. */
export const record = {
  tray: null as Tray | null,
  applicationMenu: null as Menu | null,
  popup: null as { menu: Menu; window: number | null; close(): void } | null,
  notifications: [] as Notification[],
  notificationsSupported: true,
  dialogs: [] as OpenDialog[],
  /** Links and files handed to other programs. */
  opened: [] as string[],
  /** Which program the system names for a scheme. */
  schemeOwners: new Map<string, string>(),
  /** The command that the application has registered for a scheme; the system puts the link behind it. */
  schemeCommands: new Map<string, string[]>(),
  aboutPanel: {} as AboutPanelOptionsOptions,
  keychainAvailable: true,
  mediaAccess: { microphone: 'granted', camera: 'granted', screen: 'granted' } as Record<
    'microphone' | 'camera' | 'screen',
    'granted' | 'denied' | 'not-determined'
  >,
  /** By the system's virtual key codes, and by the mouse buttons' numbers. */
  heldKeys: new Set<number>(),
  heldButtons: new Set<number>(),
  canReadKeys: true,
  dockVisible: true,
  idleSeconds: 0,
  cursor: { x: 0, y: 0 },
  trayBounds: { x: 1800, y: 0, width: 24, height: 24 } as Rectangle,
}
