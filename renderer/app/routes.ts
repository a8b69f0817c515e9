import type { RouteComponent, RouteRecordRaw } from 'vue-router'
import { ClubsView, EventDetailView, EventsView } from '../clubs'
import { SupportView } from '../diagnostics'
import { LoginView, RealnameResultView } from '../login'
import { PaymentResultView } from '../membership'
import { GrowthView, LeaderboardView, ProfileView } from '../profile'
import { JoinView, LobbyView, RecentRoomsView, RoomPage } from '../rooms'

declare module 'vue-router' {
  interface RouteMeta {
    /** Shown in the document's title. */
    title?: string
    /** Whether the page needs no signed-in user. */
    public?: boolean
  }
}

const route = (name: string, path: string, title: string, component: () => Promise<RouteComponent>) => ({
  name,
  path,
  component,
  meta: { title },
})

/** Every page of the main window; each view is loaded when its route is first entered. */
export const routes: RouteRecordRaw[] = [
  { name: 'login', path: '/login', component: LoginView, meta: { title: '登录', public: true } },
  route('realname-result', '/verification/result', '实名认证', RealnameResultView),
  route('payment-result', '/payment/result/:orderNo', '支付结果', PaymentResultView),
  { path: '/', redirect: '/events' },
  route('events', '/events', '热门活动', EventsView),
  route('event-detail', '/events/:slug', '活动详情', EventDetailView),
  route('clubs', '/clubs', '俱乐部', ClubsView),
  route('lobby', '/lobby', '野球场', LobbyView),
  route('recent-rooms', '/lobby/recent', '最近加入', RecentRoomsView),
  route('room', '/room/:id', '房间', RoomPage),
  route('join', '/join/:code', '加入房间', JoinView),
  route('growth', '/growth', '我的成长', GrowthView),
  route('leaderboard', '/leaderboard', '排行榜', LeaderboardView),
  route('support', '/support', '帮助与客服', SupportView),
  route('profile', '/profile', '个人中心', ProfileView),
  { path: '/:rest(.*)*', redirect: '/events' },
]
