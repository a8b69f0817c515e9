import type { RoomSummary } from '@vostrala/api/records/rooms'
import type { IconName } from '../../../ui'

interface JoinFacts {
  allowJoin: boolean
  joinLabelOverride?: string
  /** Whether the user belongs to the staff of the room's club. */
  staff: boolean
  activeRoomId?: number
  joinable: boolean
  needsRealname: boolean
}

export interface JoinControl {
  /** `realname`: a button that asks the user to verify their real name before they join. */
  kind: 'link' | 'realname' | 'disabled'
  joinLabel: string
  joinHint: string
  joinIcon: IconName
  /** The tooltip of a card's button. The icon button in the list always shows `joinHint` instead. */
  tooltip?: string
  ariaLabel?: string
}

export const LOCKED_HINT = '房主已锁门，暂时无法加入'
export const passwordHint = (staff: boolean) => (staff ? '房间设有密码' : '通过密码加入')

const barred = (
  joinLabel: string,
  joinHint: string,
  joinIcon: IconName,
  more?: Partial<JoinControl>,
): JoinControl => ({
  kind: 'disabled',
  joinLabel,
  joinHint,
  joinIcon,
  tooltip: joinHint,
  ariaLabel: joinHint,
  ...more,
})

export function joinControl(room: RoomSummary, facts: JoinFacts): JoinControl {
  const { staff, activeRoomId } = facts
  const { has_password: password, points_join_error: pointsError } = room
  if (!facts.allowJoin && !staff)
    return {
      kind: 'disabled',
      joinLabel: '加入俱乐部后可进入',
      joinHint: '加入俱乐部后可进入',
      joinIcon: 'club',
    }
  if (activeRoomId === room.id)
    return { kind: 'link', joinLabel: '返回房间', joinHint: '返回房间', joinIcon: 'door' }
  if (activeRoomId) return barred('已在其他房间', '请先退出当前房间', 'door', { ariaLabel: undefined })
  if (pointsError) return barred('积分不符', `积分不符，${pointsError}`, 'alert', { tooltip: pointsError })
  if (facts.joinable)
    return {
      kind: facts.needsRealname ? 'realname' : 'link',
      joinLabel: (!staff && facts.joinLabelOverride) || '加入',
      joinHint: password ? passwordHint(staff) : '加入',
      joinIcon: password ? 'lock' : 'join',
    }
  if (room.locked) return barred('已锁门', LOCKED_HINT, 'lock')
  return barred('已满员', '房间已满员', password ? 'lock' : 'friends')
}
