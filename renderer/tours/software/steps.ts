/**
 * Lists the stops of the tour through the client in the order in which they are shown. Each gives
 * the page to open, the text to show and the elements to light up, while the pointer's actions are
 * kept in the scripts under the same id. The first and last stops have no script and frame the
 * others, so the tour's total is the length of the list less two.
 */
export interface SoftwareTourStep {
  /**
   * The tour also has special cases for some ids: `events` is dropped when there are none,
   * `social` and `people` open the chat, and `people` and `profile` choose their own highlights. A
   * renamed id has to change there and in the scripts.
   */
  id: string
  /** The page that the demo window shows when the step begins. */
  path: string
  title: string
  description: string
  /** Selectors of the elements to light up. */
  targets: string[]
}

/**
 * Several steps share a path, such as '/profile' for three of them, so the id tells them apart and
 * is part of the page's key.
 */
export const softwareTourSteps: SoftwareTourStep[] = [
  {
    id: 'welcome',
    path: '/lobby',
    title: '一起认识沃斯拉',
    description: '找队友、加入房间、参加活动，都可以从主导航开始。接下来一起熟悉常用页面和入口。',
    targets: ['[aria-label="主导航"]'],
  },
  {
    id: 'lobby',
    path: '/lobby',
    title: '在野球场找到一起玩的房间',
    description:
      '按游戏筛选，或搜索房间、房主和房间号。看看人数与锁门状态，再选择加入；想自己组局，可以从「创建房间」开始。开房资格以实际账号为准。',
    targets: ['.filters', '.rooms .room', '[data-guide-action="create-room"]'],
  },
  {
    id: 'clubs',
    path: '/clubs',
    title: '在俱乐部找到固定的伙伴',
    description:
      '切换俱乐部，查看公告、活动和房间。进入「频道」可以与伙伴交流；部分房间和功能需要相应的会员资格。',
    targets: ['.club-rail', '.club-hero'],
  },
  {
    id: 'events',
    path: '/events',
    title: '看看近期有什么活动',
    description: '打开感兴趣的活动，先了解时间、规则和参与方式，再决定是否报名。',
    targets: ['.event-detail', '.event-hero', '.facts', '[aria-labelledby="event-rules"]', '.participation'],
  },
  {
    id: 'growth',
    path: '/growth',
    title: '记录一起玩过的时光',
    description: '在这里查看积分、联机时长和头衔进度。点击已获得的头衔可以选择展示，让队友看到你的成长。',
    targets: ['.overview', '.title-progress'],
  },
  {
    id: 'leaderboard',
    path: '/leaderboard',
    title: '看看自己的排名',
    description: '切换本月和累计榜，也可以按游戏筛选。在「我的名次」中查看自己的位置；本月榜每个月重新开始。',
    // Messages in the chat have the class `mine`, too, so `.page` is needed.
    targets: ['.filters', '.page .mine'],
  },
  {
    id: 'profile',
    path: '/profile',
    title: '把沃斯拉调整成习惯的样子',
    description:
      '在个人中心修改资料和管理账号，调整语音、社交及网络设置。遇到问题，可以从「关于」中的「获得帮助」查找答案。',
    targets: ['.page-backdrop--profile .card', '.help-setting'],
  },
  {
    id: 'social',
    path: '/profile',
    title: '和队友保持联系',
    description:
      '从好友入口添加伙伴，添加时可以使用对方的通行证 ID；自己的 ID 在个人中心。选择好友即可打开私聊，切换主页面也能保持联系。',
    targets: ['[aria-label="社交层"]'],
  },
  {
    id: 'people',
    path: '/profile',
    title: '点击头像，了解这位队友',
    description:
      '点击聊天中的头像或昵称，可以打开用户资料卡，查看通行证 ID、游玩时长和头衔。遇到合得来的队友，也可以从资料卡添加好友。',
    targets: ['.message-avatar', '.player-profile-card'],
  },
  {
    id: 'done',
    path: '/lobby',
    title: '去找伙伴，一起玩吧',
    description:
      '现在你已了解常用页面。加入房间后，还有房间操作指引；需要重看时，可以在个人中心的「获得帮助」一栏直接选择对应教程。',
    targets: ['[aria-label="主导航"]'],
  },
]
