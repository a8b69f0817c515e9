import type { ChatMessage, ConversationKind } from '@vostrala/api/records/chat'
import type { Clock } from './clock'
import { MINUTE } from './clock'
import { FIRST_CLUB } from './clubs'
import { FIRST_USER } from './people'

/** A stored message; nothing of a client's own sends. */
export interface Message extends Omit<ChatMessage, 'local_image_url' | 'status' | 'error'> {
  image_id: string | null
}

/** What one person has done with a conversation. */
export interface ReaderState {
  read: number
  mention: number
  muted: boolean
  pinned: boolean
  left: boolean
}

export interface Thread {
  id: number
  kind: ConversationKind
  /** The two of a `direct` thread. */
  people: number[]
  club_id: number | null
  room_id: number | null
  /** The member whom a service thread belongs to. */
  member_user_id: number
  messages: Message[]
  ai_paused_until: string | null
  readers: Map<number, ReaderState>
  /** Grows with every change, over all threads: what a list asks for since its last answer. */
  revision: number
}

export function createThread(id: number, kind: ConversationKind, part: Partial<Thread> = {}): Thread {
  return {
    id,
    kind,
    people: [],
    club_id: null,
    room_id: null,
    member_user_id: 0,
    messages: [],
    ai_paused_until: null,
    readers: new Map(),
    revision: 1,
    ...part,
  }
}

export function createMessage(clock: Clock, thread: Thread, id: number, part: Partial<Message>): Message {
  return {
    id,
    conversation_id: thread.id,
    seq: (thread.messages.at(-1)?.seq ?? 0) + 1,
    sender_user_id: null,
    sender_is_steward: false,
    kind: 'text',
    body: '',
    payload: {},
    image_id: null,
    image: null,
    moderation: 'pass',
    mentions: [],
    client_msg_id: '',
    revoked_at: null,
    created_at: clock.iso(),
    ...part,
  }
}

type Line = [person: number | 'steward', body: string, part?: Partial<Message>]

const talks: { thread: Partial<Thread> & { kind: ConversationKind }; lines: Line[]; unread: number }[] = [
  {
    thread: { kind: 'direct', people: [0, 1] },
    lines: [
      [1, '今晚还开方块吗？'],
      [0, '开，九点，等我吃完饭'],
      [1, '行，我先去把矿洞口的灯补上'],
      [1, '', { kind: 'sticker', payload: { pack: 'team', id: 2 } }],
      [1, '对了，我把阿橘也叫上了'],
    ],
    unread: 2,
  },
  {
    thread: { kind: 'direct', people: [0, 7] },
    lines: [
      [0, '昨晚那局谢谢带飞'],
      [7, '客气，下次你来挡刀'],
      [7, '看看这个落日', { kind: 'text' }],
      [7, '', { kind: 'image', image_id: 'seed-sunset', image: { width: 640, height: 360 } }],
    ],
    unread: 0,
  },
  {
    thread: { kind: 'direct', people: [0, 12] },
    lines: [[12, '', { kind: 'invite', payload: { room_id: 2003, code: 'CHEDU4' } }]],
    unread: 1,
  },
  {
    thread: { kind: 'club', club_id: FIRST_CLUB },
    lines: [
      [9, '周五开服谁来选出生点？'],
      [11, '我要靠海的'],
      [24, '靠海的风景好，就是晚上溺尸多'],
      [3, '出生点投票贴在公告里了，周四晚上截止'],
      [14, '**三票**投给雪山脚下'],
      [0, '雪山脚下 +1，离村子近'],
      [9, '那就雪山，散会'],
    ],
    unread: 1,
  },
  {
    thread: { kind: 'club', club_id: FIRST_CLUB + 2 },
    lines: [
      [11, '地铁三号线明天试运行'],
      [18, '别忘了给站台留无障碍坡道'],
    ],
    unread: 0,
  },
  {
    thread: { kind: 'club_service', club_id: FIRST_CLUB, member_user_id: 0 },
    lines: [
      ['steward', '你好，我是萤火联机社的 AI 管家，联机、会员、活动的问题都可以问我。'],
      [0, '进房以后看不到别人的局域网游戏怎么办？'],
      [
        'steward',
        '先确认房间状态是「已连接」，再在游戏里刷新局域网列表。',
        { payload: { tool_steps: [{ label: '查看了房间网络', ok: true }] } },
      ],
      ['steward', '', { kind: 'checkin_entry' }],
    ],
    unread: 1,
  },
  {
    thread: { kind: 'room', room_id: 2009 },
    lines: [
      [23, '补给站刷新了，快来'],
      [
        'steward',
        '',
        {
          kind: 'lucky_bag',
          payload: {
            club_id: FIRST_CLUB,
            room_id: 2009,
            distribution_id: 9001,
            title: '周末福袋',
            description: '房里每人可以领一次',
            prize_count: 10,
          },
        },
      ],
    ],
    unread: 0,
  },
  {
    thread: { kind: 'club_service', club_id: FIRST_CLUB, member_user_id: 9 },
    lines: [[9, '我的会员是不是快到期了？']],
    unread: 1,
  },
]

export function seedThreads(clock: Clock, nextId: () => number, people: number[]): Thread[] {
  return talks.map(({ thread: plan, lines, unread }, index) => {
    const thread = createThread(5001 + index, plan.kind, {
      ...plan,
      people: (plan.people ?? []).map((person) => FIRST_USER + person),
      member_user_id: plan.member_user_id === undefined ? 0 : FIRST_USER + plan.member_user_id,
    })
    lines.forEach(([sender, body, part], line) => {
      const sent = clock.iso(-(lines.length - line) * (7 + index * 13) * MINUTE)
      const message = createMessage(clock, thread, nextId(), {
        sender_user_id: sender === 'steward' ? null : FIRST_USER + sender,
        sender_is_steward: sender === 'steward',
        body,
        created_at: sent,
        ...part,
      })
      thread.messages.push(message)
    })
    const reader = { read: lines.length, mention: 0, muted: false, pinned: false, left: false }
    for (const person of people) thread.readers.set(person, { ...reader })
    thread.readers.set(FIRST_USER, { ...reader, read: lines.length - unread, pinned: index === 0 })
    return thread
  })
}
