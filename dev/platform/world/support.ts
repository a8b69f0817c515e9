import type {
  Announcement,
  SupportCategory,
  SupportTicketMessage,
  SupportTicketStatus,
} from '@vostrala/api/records/support'
import type { Clock } from './clock'
import { DAY, HOUR } from './clock'
import { FIRST_USER } from './people'

export interface SupportTicket {
  id: number
  user_id: number
  ticket_no: string
  subject: string
  category: string
  status: SupportTicketStatus
  created_at: string
  score: number | null
  messages: SupportTicketMessage[]
}

export const supportCategories: SupportCategory[] = [
  { code: 'network', name: '联机与网络', tags: ['进不去房间', '看不到队友', '延迟高', '掉线'] },
  { code: 'login', name: '登录与账号', tags: ['收不到验证码', '被顶下线', '换绑手机'] },
  { code: 'payment', name: '会员与支付', tags: ['没到账', '退款', '兑换码'] },
  { code: 'voice', name: '语音', tags: ['听不到队友', '队友听不到我', '有回声'] },
  { code: 'other', name: '其他', tags: [] },
]

type Line = [sender: 'user' | 'agent', body: string] | [sender: 'system', kind: string, days?: number]
type Seed = Pick<SupportTicket, 'subject' | 'category' | 'status'> & { score?: number; lines: Line[] }

/** The tickets, oldest first. They were opened a day and a half apart. */
const seeds: Seed[] = [
  {
    subject: '换了手机号以后，旧账号里的会员还在吗',
    category: 'login',
    status: 'closed',
    score: 5,
    lines: [
      ['user', '旧号码已经注销了，会员还有四个月。'],
      ['agent', '还在的。会员跟着账号走，和手机号无关。我已经帮你核对过，到期时间没有变化。'],
      ['user', '看到了，谢谢'],
      ['system', 'closed_by_user'],
    ],
  },
  {
    subject: '兑换码提示已使用，但我没有用过',
    category: 'payment',
    status: 'closed',
    lines: [
      ['user', '朋友送的兑换码，第一次输入就说已使用。'],
      ['agent', '这个兑换码在 12 月 3 日由另一个账号兑换过。方便问一下你的朋友，是不是也发给了别人？'],
      ['system', 'auto_solved', 7],
      ['system', 'auto_closed', 7],
    ],
  },
  {
    subject: '语音里一直有回声，自己说话会听见两遍，换了三副耳机、重装了客户端、把队友都静音了也还是这样',
    category: 'voice',
    status: 'solved',
    lines: [
      ['user', '只有晚上和固定的两个朋友一起玩的时候会这样。'],
      [
        'agent',
        '听起来是其中一位朋友用音箱外放，麦克风又把声音收了回去。\n\n可以这样找出是谁：\n1. 请他们轮流闭麦\n2. 谁闭麦以后回声消失，就请谁戴上耳机',
      ],
      ['user', '真的是！阿橘在用音箱'],
      ['agent', '找到就好。那我先标记为已解决，祝你们玩得开心。'],
      ['system', 'solved'],
    ],
  },
  {
    subject: '晚上八点以后延迟很高',
    category: 'network',
    status: 'pending_user',
    lines: [
      ['user', '白天 20 毫秒，晚上 200 毫秒。'],
      ['agent', '看起来是晚高峰绕路，请在房间里打开「增强连接」试试，并告诉我们效果。'],
    ],
  },
  {
    subject: '买了会员，俱乐部页面还是显示未开通',
    category: 'payment',
    status: 'open',
    lines: [
      ['user', '今天中午付的款，银行已经扣了。'],
      ['agent', '收到，我们正在和支付平台核对这笔订单。'],
      ['user', '好的，付款时间是 12:08，金额 128 元。'],
    ],
  },
  {
    subject: '希望可以记住上次选的游戏',
    category: 'other',
    status: 'new',
    lines: [['user', '每次开房间都要重新选一遍，能不能默认上一次的？']],
  },
]

export function seedSupportTickets(clock: Clock): SupportTicket[] {
  return seeds.map(({ lines, score = null, ...seed }, index) => {
    const id = 8001 + index
    const openedAt = (index - seeds.length) * 1.5 * DAY
    const messages = lines.map(([sender_kind, text, days], place) => ({
      id: id * 10 + place,
      sender_kind,
      created_at: clock.iso(openedAt + place * 3 * HOUR),
      body: sender_kind === 'system' ? '' : text,
      payload: sender_kind === 'system' ? { kind: text, days } : {},
    }))
    const created_at = clock.iso(openedAt)
    return { id, user_id: FIRST_USER, ticket_no: `VS${id}0`, created_at, score, messages, ...seed }
  })
}

interface Notice extends Omit<Announcement, 'is_read'> {
  /** The game whose players see the notice. Empty if everybody sees it. */
  game: string
}

export const announcements: Notice[] = [
  {
    id: 8201,
    kind: 'notice',
    level: 'info',
    title: '方块冬季杯开始报名',
    body: '两周时间组队，四人一队，自带锤子。',
    link: 'https://www.vostrala.com/events/winter-blocks-cup',
    club_name: '萤火联机社',
    game: '',
  },
]
