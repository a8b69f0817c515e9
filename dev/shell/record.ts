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
  /** Where a file dialog opens, including the proposed file name. */
  path: string
  parent: number | null
  answer(answer: string | string[] | null): void
}

/** What only an operating system would show or do. It never changes by itself: tests use it through `desktop`. */
export const record = {
  tray: null as Tray | null,
  applicationMenu: null as Menu | null,
  popup: null as { menu: Menu; window: number | null; close(): void } | null,
  notifications: [] as Notification[],
  notificationsSupported: true,
  dialogs: [] as OpenDialog[],
  /** Links and files that went to other programs, oldest first. */
  opened: [] as string[],
  /** The program that the system names for links of a scheme. */
  schemeOwners: new Map<string, string>(),
  /** The command that the application has registered for a scheme. The system adds the link at its end. */
  schemeCommands: new Map<string, string[]>(),
  aboutPanel: {} as AboutPanelOptionsOptions,
  keychainAvailable: true,
  mediaAccess: { microphone: 'granted', camera: 'granted', screen: 'granted' } as Record<
    'microphone' | 'camera' | 'screen',
    'granted' | 'denied' | 'not-determined'
  >,
  /** The pressed keys by their virtual key codes, and the pressed mouse buttons by their numbers. */
  heldKeys: new Set<number>(),
  heldButtons: new Set<number>(),
  canReadKeys: true,
  dockVisible: true,
  idleSeconds: 0,
  cursor: { x: 0, y: 0 },
  trayBounds: { x: 1800, y: 0, width: 24, height: 24 } as Rectangle,
}
