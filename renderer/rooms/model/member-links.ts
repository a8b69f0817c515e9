import type { RoomMember } from '@vostrala/api/records/rooms'
import type { OverlayState } from '../../../bridge'
import { findNetQualityRow } from '../../seat'
import { linkQualityMetrics } from '../widgets'
import type { RoomPage } from './room-page'

const causes = new Map([
  ['host', { text: '房主网络', tip: '房主的网络不稳定，房里所有人都会受影响' }],
  ['self', { text: '自身网络', tip: '这名玩家自己的网络不稳定，只影响他自己' }],
  ['both', { text: '双方网络', tip: '房主和这名玩家的网络都不稳定' }],
  [
    'path',
    { text: '链路较差', tip: '双方各自的网络都正常，但彼此之间的直连较差，开启「增强连接」通常能改善' },
  ],
])

/** Finds a member's peer in the network. Without an address, it would find a relay node, which has none either. */
export const peerOf = ({ peers }: OverlayState, { virtual_ip: ip }: RoomMember) =>
  ip ? peers.find(({ virtualIp }) => virtualIp === ip) : undefined

/** Describes the quality of each member's link. */
export function useMemberLinks(page: RoomPage) {
  const rowOf = (member: RoomMember) => findNetQualityRow(page.roomId, member.user_id)
  const isMe = (member: RoomMember) => member.user_id === page.session.value?.id

  function memberSignalLabel(member: RoomMember): string {
    if (rowOf(member)?.target === 'node' || member.user_id === page.room.value?.host_user_id)
      return isMe(member) ? '本机（房主）到服务器的网络' : '房主到服务器的网络'
    return isMe(member) ? '本机到房主的网络' : '该玩家到房主的网络'
  }

  function memberCause(member: RoomMember) {
    const { grade, cause = '', target } = rowOf(member) ?? {}
    // A host's bad network is shown only on the host's row, not on the rows of all members who suffer from it.
    if ((grade !== 1 && grade !== 2) || (cause === 'host' && target !== 'node')) return null
    return causes.get(cause) ?? null
  }

  function memberLink(member: RoomMember): string {
    if (isMe(member)) return '本机'
    const link = peerOf(page.state.value, member)?.link
    return link === 'p2p' ? 'P2P 直连' : link === 'relay' ? '中继转发' : '暂无链路数据'
  }

  return {
    memberLatency: (member: RoomMember) => rowOf(member)?.rtt_ms ?? null,
    memberGrade: (member: RoomMember) => rowOf(member)?.grade ?? null,
    memberNodeGrade: (member: RoomMember) => rowOf(member)?.node_grade ?? null,
    memberMeasuring: (member: RoomMember) => !rowOf(member) || rowOf(member)?.measuring === true,
    memberQualityDiagnostics: (member: RoomMember) => linkQualityMetrics(rowOf(member)),
    memberSignalLabel,
    memberCause,
    memberLink,
  }
}
