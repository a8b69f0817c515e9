import type { CloudHost } from '@vostrala/api/records/cloud-hosts'
import type { RoomCloudHostRef } from '@vostrala/api/records/rooms'
import { formatDateTime } from '../../core/format'

export const creationEstimate = '预计在30秒内完成创建'
const creating = `创建中 · ${creationEstimate}`

const hostStates = new Map([
  ['creating', creating],
  ['ready', '可用'],
  ['failed', '创建失败'],
])

const machineStates = new Map([
  ['running', '运行中'],
  ['booting', '启动中'],
  ['stopping', '停止中'],
  ['stopped', '已停止'],
  ['creating', creating],
  ['banned', '已封禁'],
  ['maintaining', '维护中'],
  ['unknown', '暂时无法获取主机状态'],
])

export const hostStatusText = (status: string): string => hostStates.get(status) ?? status
export const machineStateText = (state: string): string => machineStates.get(state) ?? state

/** Returns the other room to which the host is bound, or null. That room would lose the host if this room used it. */
export const otherRoomOf = ({ attached_room: attached }: CloudHost, roomId: number) =>
  attached && attached.id !== roomId ? attached : null

export function hostStatusLine(host: CloudHost, roomId: number): string {
  if (host.compatible === false) return '与当前房间游戏不匹配，请更换游戏'
  const otherRoom = otherRoomOf(host, roomId)
  const created = formatDateTime(host.created_at)
  return [
    hostStatusText(host.status),
    otherRoom && `正挂在「${otherRoom.title}」`,
    created && `创建于 ${created}`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/** Whether the game is 饥荒. Its players join by a command in the game's console, and its hosts have a web interface. */
export const isDontStarve = (host: RoomCloudHostRef): boolean => host.game_title.includes('饥荒')

export function connectAddress(host: RoomCloudHostRef): string {
  const { lan_ip: ip, game_port: port } = host
  if (!ip) return ''
  if (isDontStarve(host)) return port ? `c_connect("${ip}", ${port})` : `c_connect("${ip}")`
  return port ? `${ip}:${port}` : ip
}
