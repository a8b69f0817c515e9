import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import { BUILDING_CLUB, BUILDING_CLUB_NAME } from './clubs'
import { ORANGE, SELF, WOOD } from './people'
import { ROOM } from './room'

type DemoKind = 'room' | 'club' | 'direct'

const ids: Record<DemoKind, number> = { room: -770, direct: -771, club: -772 }

const lines: Record<DemoKind, [senderId: number, body: string][]> = {
  room: [
    [ORANGE, '欢迎上车！先看看公告，游戏里加入局域网房间。'],
    [WOOD, '我去收集木头，大家想住在哪里？'],
    [SELF, '在河边建个小镇吧！'],
  ],
  direct: [
    [ORANGE, '周末一起玩吗？我们准备开一个新地图。'],
    [SELF, '好呀，我想负责建小屋！'],
    [ORANGE, '没问题，进房间后在这里联系我就好。'],
  ],
  club: [
    [WOOD, '周末的小镇活动开始报名啦，欢迎新朋友一起玩。'],
    [ORANGE, '我今晚先开个房间，大家可以来熟悉一下。'],
    [SELF, '收到，到时候一起！'],
  ],
}

export function demoConversations(roomTitle: string): Record<DemoKind, Conversation> {
  const room: Conversation = {
    id: ids.room,
    kind: 'room',
    peer_user_id: 0,
    club_id: null,
    club_name: null,
    club_avatar_url: null,
    room_id: ROOM,
    room_title: roomTitle,
    room_status: null,
    service_member_user_id: 0,
    service_pending: false,
    ai_paused_until: null,
    last_seq: 0,
    last_read_seq: 0,
    last_mention_seq: 0,
    last_message_at: null,
    last_body: '',
    last_kind: 'text',
    last_sender_user_id: null,
    unread: 0,
    muted: false,
    pinned: false,
  }
  const outside = { ...room, room_id: null }
  return {
    room,
    club: { ...outside, id: ids.club, kind: 'club', club_id: BUILDING_CLUB, club_name: BUILDING_CLUB_NAME },
    direct: { ...outside, id: ids.direct, kind: 'direct', peer_user_id: ORANGE },
  }
}

export const demoMessage = (message: Partial<ChatMessage>): ChatMessage => ({
  id: 0,
  conversation_id: ids.room,
  seq: 0,
  sender_user_id: SELF,
  kind: 'text',
  body: '',
  payload: {},
  image_id: null,
  image: null,
  moderation: '',
  mentions: [],
  client_msg_id: '',
  revoked_at: null,
  created_at: '',
  ...message,
})

/** Returns the messages with which a demo conversation begins, as a new list for each call. */
export const teachingMessages = (kind: DemoKind): ChatMessage[] =>
  lines[kind].map(([sender_user_id, body], place) =>
    demoMessage({
      id: -100 - place,
      conversation_id: ids[kind],
      seq: place + 1,
      sender_user_id,
      body,
      created_at: `2026-11-02T12:0${place}:00Z`,
    }),
  )
