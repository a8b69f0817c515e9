import type { ConversationKind } from '@vostrala/api/records/chat'
import { HOUR, MINUTE, type Clock } from './clock'
import { FIRST_CLUB } from './clubs'
import { FIRST_USER } from './people'
import { createMessage, createThread, type Message, type Thread } from './threads'

type Line = [person: number | 'steward' | 'system', body: string, part?: Partial<Message>]

const chatter = [
  '有人在线吗，来帮忙搬点石头',
  '刚把二号线的信号灯接好了',
  '今天先到这，明天接着挖',
  '谁看见我的钻石镐了',
  '存档备份过了，放心拆',
  '换乘站的图纸我改了一版，把楼梯挪到了北边，这样两条线的客流不会撞在一起，大家有空看看',
  '好',
]

/** Months of a busy channel, for scrolling far back. */
const backlog = (count: number): Line[] =>
  Array.from({ length: count }, (_, line) => [6 + ((line * 5) % 19), chatter[line % chatter.length]!])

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
      [14, '三票投给雪山脚下'],
      [0, '雪山脚下 +1，离村子近'],
      [9, '那就雪山，散会'],
    ],
    unread: 1,
  },
  {
    thread: { kind: 'club', club_id: FIRST_CLUB + 2 },
    lines: [...backlog(3000), [11, '地铁三号线明天试运行'], [18, '别忘了给站台留无障碍坡道']],
    unread: 0,
  },
  {
    thread: { kind: 'club_service', club_id: FIRST_CLUB, member_user_id: 0 },
    lines: [
      ['steward', '你好，我是萤火联机社的 AI 管家，联机、会员、活动的问题都可以问我。'],
      [0, '进房以后看不到别人的局域网游戏怎么办？'],
      [
        'steward',
        '先确认房间里显示「房间网络已建立」，再在游戏里刷新局域网列表。',
        { payload: { tool_steps: [{ label: '查看了房间网络', ok: true }] } },
      ],
      ['steward', '', { kind: 'checkin_entry' }],
    ],
    unread: 1,
  },
  {
    thread: { kind: 'room', room_id: 2009 },
    lines: [
      ['system', '星河滚烫 上车了', { kind: 'system', payload: { event: 'join', user_id: FIRST_USER + 23 } }],
      [23, '补给站刷新了，快来'],
      [23, '', { kind: 'dice', payload: { value: 5 } }],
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
      [
        'system',
        '',
        {
          kind: 'lucky_bag_broadcast',
          payload: { text: '星河滚烫 从福袋里抽到了奖品', prize_name: '平台日卡' },
        },
      ],
    ],
    unread: 0,
  },
  {
    thread: { kind: 'club_service', club_id: FIRST_CLUB, member_user_id: 9 },
    lines: [
      [9, '', { kind: 'checkin' }],
      [
        'system',
        '',
        { kind: 'checkin_result', payload: { recorded: true, monthly_count: 7, current_streak: 7 } },
      ],
      ['system', '', { kind: 'checkin_greeting', payload: { text: '早点休息，明天见。' } }],
      [
        'system',
        '',
        {
          kind: 'checkin_reward',
          payload: {
            club_id: FIRST_CLUB,
            reward_id: 9101,
            reward_name: '新手礼包',
            text: '恭喜，你连续签到了七天',
            phase: 'invitation',
          },
        },
      ],
      [9, '', { kind: 'checkin_claim', payload: { text: '确认领取「新手礼包」' } }],
      [9, '我的会员是不是快到期了？'],
    ],
    unread: 1,
  },
  {
    thread: { kind: 'club_service', club_id: FIRST_CLUB + 2, member_user_id: 0 },
    lines: [
      [
        'system',
        '你在福袋里抽中了「俱乐部鼠标垫」，请把收件地址告诉管家。',
        { kind: 'lucky_bag_fulfillment' },
      ],
      [0, '房间一直停在连接中，重启也没用'],
      [
        'steward',
        '我可以检查并修复这台电脑的联机环境，需要你先授权。',
        { payload: { network_repair: 'auth' } },
      ],
    ],
    unread: 0,
  },
  {
    thread: { kind: 'club_ai_consult', club_id: FIRST_CLUB, member_user_id: 3 },
    lines: [
      [3, '这周会员问得最多的是什么？'],
      ['steward', '问得最多的是进房后看不到局域网游戏，其次是会员到期时间。'],
    ],
    unread: 0,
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
        sender_user_id: typeof sender === 'number' ? FIRST_USER + sender : null,
        sender_is_steward: sender === 'steward',
        body,
        created_at: sent,
        ...part,
      })
      if (message.kind === 'lucky_bag')
        message.payload = { expires_at: clock.iso(24 * HOUR), ...message.payload }
      thread.messages.push(message)
    })
    const reader = { read: lines.length, mention: 0, muted: false, pinned: false, left: false }
    for (const person of people) thread.readers.set(person, { ...reader })
    thread.readers.set(FIRST_USER, { ...reader, read: lines.length - unread, pinned: index === 0 })
    return thread
  })
}
