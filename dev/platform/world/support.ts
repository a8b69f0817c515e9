import type {
  Announcement,
  HelpArticle,
  SupportCategory,
  SupportTicketMessage,
} from '@vostrala/api/records/support'
import type { Clock } from './clock'
import { DAY, HOUR } from './clock'
import { FIRST_USER } from './people'

interface Article extends HelpArticle {
  slug: string
  summary: string
}

export interface SupportTicket {
  id: number
  user_id: number
  ticket_no: string
  subject: string
  category: string
  status: 'new' | 'open' | 'pending_user' | 'solved' | 'closed'
  created_at: string
  score: number | null
  messages: SupportTicketMessage[]
}

export const articles: Article[] = [
  {
    slug: 'first-room',
    title: '第一次开房间',
    summary: '从创建房间到在游戏里看见对方',
    body: '在野球场点「创建房间」，选好游戏和人数。\n\n等到房间状态变成「已连接」，大家在游戏里打开局域网联机，就能看见彼此。\n\n- 房主先开服\n- 其他人刷新局域网列表',
  },
  {
    slug: 'cannot-see-lan',
    title: '局域网列表里看不到房间',
    summary: '防火墙、游戏版本和刷新顺序',
    body: '1. 确认双方游戏版本一致。\n2. 确认房间里每个人都有虚拟地址。\n3. 关闭游戏后重新进入局域网页面。',
  },
  {
    slug: 'microphone',
    title: '麦克风没有声音',
    summary: '检查系统权限和输入设备',
    body: '打开「个人中心 · 语音」，选对输入设备，对着麦克风说话，看电平是否跳动。',
  },
  {
    slug: 'refund',
    title: '退款说明',
    summary: '哪些订单可以退',
    body: '未使用的兑换码到期后自动原路退款。会员开通后不支持退款。',
  },
]

export const supportCategories: SupportCategory[] = [
  { code: 'network', name: '联机与网络', tags: ['进不去房间', '延迟高', '掉线'] },
  { code: 'login', name: '登录与账号', tags: ['收不到验证码', '被顶下线'] },
  { code: 'payment', name: '会员与支付', tags: ['没到账', '退款'] },
  { code: 'other', name: '其他', tags: [] },
]

export function seedSupportTickets(clock: Clock): SupportTicket[] {
  return [
    {
      id: 8001,
      user_id: FIRST_USER,
      ticket_no: 'VS80010',
      subject: '晚上八点以后延迟很高',
      category: 'network',
      status: 'pending_user',
      created_at: clock.iso(-2 * DAY),
      score: null,
      messages: [
        {
          id: 8101,
          sender_kind: 'user',
          created_at: clock.iso(-2 * DAY),
          body: '白天 20 毫秒，晚上 200 毫秒。',
          payload: {},
        },
        {
          id: 8102,
          sender_kind: 'agent',
          created_at: clock.iso(-2 * DAY + 3 * HOUR),
          body: '看起来是晚高峰绕路，请在房间里打开「增强连接」试试，并告诉我们效果。',
          payload: {},
        },
      ],
    },
  ]
}

interface Notice extends Omit<Announcement, 'is_read'> {
  /** Empty for everybody. */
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
