import type { Menu, MenuItem } from './menu'
import type { KeyPress } from './page/messages'
import { record } from './record'

const isMac = process.platform === 'darwin'
const modifiers: Record<string, keyof KeyPress> = {
  cmd: 'meta',
  command: 'meta',
  super: 'meta',
  meta: 'meta',
  ctrl: 'control',
  control: 'control',
  cmdorctrl: isMac ? 'meta' : 'control',
  commandorcontrol: isMac ? 'meta' : 'control',
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
}

/** Whether a key press is a menu entry's accelerator, such as "CmdOrCtrl+Shift+M". */
export function isPressed(accelerator: string, press: KeyPress) {
  const parts = accelerator.toLowerCase().split('+')
  const key = parts.pop()
  const held = new Set(parts.map((part) => modifiers[part]))
  return (
    press.key.toLowerCase() === key &&
    (['meta', 'control', 'alt', 'shift'] as const).every((name) => press[name] === held.has(name))
  )
}

const entries = (menu: Menu | undefined): MenuItem[] =>
  menu?.items.flatMap((item) => [item, ...entries(item.submenu)]) ?? []

/** Runs the menu entry of a shortcut. Pages report the keys that they haven't used, because there is no menu bar. */
export function runShortcut(press: KeyPress) {
  const entry = entries(record.applicationMenu ?? undefined).find(
    ({ accelerator, enabled }) => accelerator && enabled && isPressed(accelerator, press),
  )
  entry?.click()
}
