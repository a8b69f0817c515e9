import type { RouteRecordRaw } from 'vue-router'

declare module 'vue-router' {
  interface RouteMeta {
    /** Shown in the document's title. */
    title?: string
    /** Needs no signed-in user. */
    public?: boolean
  }
}

const route = (name: string, path: string, title: string, component: RouteRecordRaw['component']) =>
  ({ name, path, component, meta: { title } }) as RouteRecordRaw

/** Every page of the main window; each view is loaded when its route is first entered. */
export const routes: RouteRecordRaw[] = [
  {
    name: 'login',
    path: '/login',
    component: () => import('../login/LoginView.vue'),
    meta: { title: '登录', public: true },
  },
  route(
    'realname-result',
    '/verification/result',
    '实名认证',
    () => import('../login/RealnameResultView.vue'),
  ),
  route(
    'payment-result',
    '/payment/result/:orderNo',
    '支付结果',
    () => import('../clubs/PaymentResultView.vue'),
  ),
  { path: '/', redirect: '/events' },
  route('events', '/events', '热门活动', () => import('../clubs/EventsView.vue')),
  route('event-detail', '/events/:slug', '活动详情', () => import('../clubs/EventDetailView.vue')),
  route('clubs', '/clubs', '俱乐部', () => import('../clubs/ClubsView.vue')),
  route('lobby', '/lobby', '野球场', () => import('../rooms/LobbyView.vue')),
  route('recent-rooms', '/lobby/recent', '最近加入', () => import('../rooms/RecentRoomsView.vue')),
  route('room', '/room/:id', '房间', () => import('../rooms/RoomView.vue')),
  route('join', '/join/:code', '加入房间', () => import('../rooms/JoinView.vue')),
  route('growth', '/growth', '我的成长', () => import('../profile/GrowthView.vue')),
  route('leaderboard', '/leaderboard', '排行榜', () => import('../profile/LeaderboardView.vue')),
  route('support', '/support', '帮助与客服', () => import('../diagnostics/SupportView.vue')),
  route('profile', '/profile', '个人中心', () => import('../profile/ProfileView.vue')),
  { path: '/:rest(.*)*', redirect: '/events' },
]
