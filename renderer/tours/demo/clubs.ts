/*
 * Supplies two made-up clubs as fresh objects on each call, with avatars taken from the demo's
 * bundled pictures.
 */
import type { Club } from '@vostrala/api/records/clubs'
import { clubAvatars } from './pictures'

/**
 * The demo event refers to this club by both id and name, so the two are shared as constants and
 * cannot drift apart.
 */
export const BUILDING_CLUB = -10
export const BUILDING_CLUB_NAME = '一起建造俱乐部'

export const demoClubs = (): Club[] => [
  {
    id: BUILDING_CLUB,
    name: BUILDING_CLUB_NAME,
    description: '和熟悉的伙伴一起，把小镇慢慢建起来。',
    member_count: 128,
    online_count: 18,
    theme_color: '#df4b12',
    avatar_url: clubAvatars.building,
    background_url: '',
    banner_url: '',
    tags: ['休闲联机', '建筑生存'],
    links: [],
    announcement: '周末一起开新档，欢迎在频道里交流。',
  },
  {
    id: -11,
    name: '周末开黑俱乐部',
    description: '找一群有空一起玩的朋友。',
    member_count: 86,
    online_count: 12,
    theme_color: '#588b76',
    avatar_url: clubAvatars.campfire,
    background_url: '',
    banner_url: '',
    tags: ['轻松开黑'],
    links: [],
    announcement: '先来频道打个招呼吧。',
  },
]
