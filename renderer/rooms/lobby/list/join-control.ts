import type { RoomSummary } from '@vostrala/api/records/rooms'
import type { IconName } from '../../../ui'

export interface JoinFacts {
  allowJoin: boolean
  joinLabelOverride?: string
  /** Of the room's club. */
  staff: boolean
  activeRoomId?: number
  joinable: boolean
  needsRealname: boolean
}

export interface JoinControl {
  /** `realname`: a button that asks for the verified name first. */
  kind: 'link' | 'realname' | 'disabled'
  label: string
  hint: string
  icon: IconName
  /** What a card's worded button adds; the list's icon button always carries the hint. */
  tooltip?: string
  ariaLabel?: string
}

export const LOCKED_HINT = '房主已锁门，暂时无法加入'
export const passwordHint = (staff: boolean) => (staff ? '房间设有密码' : '通过密码加入')

const barred = (label: string, hint: string, icon: IconName, more?: Partial<JoinControl>): JoinControl => ({
  kind: 'disabled',
  label,
  hint,
  icon,
  tooltip: hint,
  ariaLabel: hint,
  ...more,
})

export function joinControl(room: RoomSummary, facts: JoinFacts): JoinControl {
  const { staff, activeRoomId } = facts
  const { has_password: password, points_join_error: pointsError } = room
  if (!facts.allowJoin && !staff)
    return { kind: 'disabled', label: '加入俱乐部后可进入', hint: '加入俱乐部后可进入', icon: 'club' }
  if (activeRoomId === room.id) return { kind: 'link', label: '返回房间', hint: '返回房间', icon: 'door' }
  if (activeRoomId) return barred('已在其他房间', '请先退出当前房间', 'door', { ariaLabel: undefined })
  if (pointsError) return barred('积分不符', `积分不符，${pointsError}`, 'alert', { tooltip: pointsError })
  if (facts.joinable)
    return {
      kind: facts.needsRealname ? 'realname' : 'link',
      label: (!staff && facts.joinLabelOverride) || '加入',
      hint: password ? passwordHint(staff) : '加入',
      icon: password ? 'lock' : 'join',
    }
  if (room.locked) return barred('已锁门', LOCKED_HINT, 'lock')
  return barred('已满员', '房间已满员', password ? 'lock' : 'friends')
}
