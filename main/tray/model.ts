/*
 * Turns what a page reports into checked state, and that state into the tray's menu entries and
 * tooltip, all as plain data that never touches Electron. The normalisers accept any value and
 * return a complete state; the builders also accept null, which stands for nothing reported yet.
 */
import { brand } from '@vostrala/site/brand'
import type { ShellState, TrayState } from '../../bridge'
import { isRecord, isText } from '../ipc/read'
import type { RuntimeKind } from '../runtime/profile'

const LONGEST_ID = 64
/**
 * Longer names are cut, not refused: 60 characters become the first 40.
 */
const LONGEST_NAME = 40

export type TrayCommandId = 'open' | 'social' | 'toggle-mic' | 'open-room' | 'quit'

export type TrayMenuEntry =
  | { kind: 'command'; id: TrayCommandId; label: string }
  | { kind: 'label'; label: string }
  | { kind: 'separator' }

/** Reads the state that a page sends. Invalid values count as missing. */
export function normaliseTrayState(payload: unknown): TrayState {
  const { room, micOn, unread } = isRecord(payload) ? payload : {}
  // A bad id or name drops the whole room, so the room commands never appear for half a room.
  const isRoom = isRecord(room) && isText(room.id) && room.id !== '' && isText(room.name)
  return {
    room: isRoom
      ? { id: (room.id as string).slice(0, LONGEST_ID), name: (room.name as string).slice(0, LONGEST_NAME) }
      : null,
    micOn: micOn === true,
    unread: Number.isFinite(unread) && (unread as number) > 0 ? Math.floor(unread as number) : 0,
  }
}

export const normaliseShellState = (payload: unknown): ShellState => ({
  signedIn: isRecord(payload) && payload.signedIn === true,
})

export function trayMenuModel(state: TrayState | null, shell: ShellState | null): TrayMenuEntry[] {
  const entries: TrayMenuEntry[] = [{ kind: 'command', id: 'open', label: '打开主界面' }]
  if (shell?.signedIn) entries.push({ kind: 'command', id: 'social', label: '展开社交栏' })
  if (state?.room) {
    entries.push(
      { kind: 'separator' },
      { kind: 'label', label: `在房间：${state.room.name}` },
      { kind: 'command', id: 'toggle-mic', label: state.micOn ? '关闭麦克风' : '打开麦克风' },
      { kind: 'command', id: 'open-room', label: '返回房间…' },
    )
  }
  entries.push({ kind: 'separator' }, { kind: 'command', id: 'quit', label: '退出' })
  return entries
}

export function trayTooltip(state: TrayState | null, kind: RuntimeKind, pid: number): string {
  const parts: string[] = [brand.name]
  if (state?.room) parts.push(state.room.name)
  // 99 is shown as it is, 150 becomes `99+`, and 0 adds nothing.
  if (state && state.unread > 0) parts.push(`${state.unread > 99 ? '99+' : state.unread} 条未读`)
  const text = parts.join(' · ')
  // Outside production, the kind and process id tell the icons of parallel runs apart.
  return kind === 'production' ? text : `${text}（${kind} · pid ${pid}）`
}
