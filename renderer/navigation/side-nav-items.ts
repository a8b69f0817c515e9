import type { IconName } from '../ui'

interface SideNavItem {
  to: string
  label: string
  icon: IconName
}

export const sideNavItems: readonly SideNavItem[] = [
  { to: '/events', label: '热门活动', icon: 'sparkles' },
  { to: '/clubs', label: '俱乐部', icon: 'club' },
  { to: '/lobby', label: '野球场', icon: 'compass' },
  { to: '/growth', label: '我的成长', icon: 'crown' },
  { to: '/leaderboard', label: '排行榜', icon: 'trophy' },
  { to: '/profile', label: '个人中心', icon: 'user' },
]
