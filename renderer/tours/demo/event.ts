/*
 * Builds the one upcoming event of the demo as a new object per call, tied to the building club
 * and the demo's game.
 */
import type { Event } from '@vostrala/api/records/events'
import { BUILDING_CLUB, BUILDING_CLUB_NAME } from './clubs'
import { GAME_NAME } from './game'
import { eventCover } from './pictures'

/**
 * The times are fixed UTC values three hours apart, and the status is fixed too: it doesn't follow
 * the clock.
 */
export const demoEvent = (): Event => ({
  id: -20,
  slug: 'weekend-building',
  title: '周末一起建个小镇',
  eyebrow: '周末联机',
  game: GAME_NAME,
  description: '和队友一起收集材料、建造街道，留下属于大家的小镇。新朋友也可以参加。',
  introduction_doc: null,
  rules: '尊重队友，共享公共资源。请按活动时间到场，加入后先阅读房间公告。',
  rules_doc: null,
  starts_at: '2026-11-07T12:00:00Z',
  ends_at: '2026-11-07T15:00:00Z',
  status: 'upcoming',
  tier: 'casual',
  club_id: BUILDING_CLUB,
  club_name: BUILDING_CLUB_NAME,
  registration_count: 12,
  capacity: 24,
  cover_url: eventCover,
  accent_color: '#df4b12',
  self_service_teams: false,
  team_member_limit: 0,
  external_signup_url: '',
  qq_group: '',
  emergency_contact_qq: '',
})
