/*
 * Builds one room with three members, two lobby rooms derived from it, and a snapshot of its
 * teams. The caller picks the host, and the members' roles follow from that id. The lobby entries
 * spread the full room first and override fields after it, so the order inside those literals
 * matters.
 */
import type { RoomDetail, RoomMember, RoomSummary } from '@vostrala/api/records/rooms'
import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import { demoName, ORANGE, SELF, WOOD } from './people'

export const ROOM = -77
/**
 * The room and the team snapshot both map over this list, so they name the same people. The room's
 * player_count of 3 is written by hand and has to match its length.
 */
const MEMBERS = [SELF, ORANGE, WOOD]

/**
 * Ids are negative, so `1 - userId` gives each member a different address: -1 ends in 2, -3 ends
 * in 4.
 */
const demoMember = (userId: number, hostId: number): RoomMember => ({
  user_id: userId,
  nickname: demoName(userId),
  role: userId === hostId ? 'host' : 'player',
  voice_muted: false,
  game_exp: 0,
  virtual_ip: `10.77.0.${1 - userId}`,
  ip_location: '',
  ip_isp: '',
  honor_medals: [],
})

/**
 * `hostId` should be one of MEMBERS; otherwise no member gets the host role.
 */
export const demoRoom = (hostId: number): RoomDetail => ({
  id: ROOM,
  code: 'PLAY77',
  title: '今晚一起建个小镇',
  game: 'minecraft',
  club_id: null,
  club_name: '',
  club_invite_template: '',
  event_id: null,
  event_title: '',
  current_match: null,
  host_user_id: hostId,
  host_nickname: demoName(hostId),
  host_entered_at: '2026-01-01T00:00:00Z',
  created_at: '2026-01-01T00:00:00Z',
  status: 'waiting',
  closed_reason: '',
  max_players: 8,
  player_count: 3,
  min_points: null,
  max_points: null,
  points_join_error: '',
  locked: false,
  has_password: false,
  notice: '进入游戏后，在多人游戏中加入队友的房间。',
  mode: 'p2p',
  cloud_host: null,
  voice_mute_all: false,
  voice_allow_unmute: true,
  force_relay: false,
  tags: [],
  stream_url: '',
  stream_links: [],
  members: MEMBERS.map((userId) => demoMember(userId, hostId)),
})

/** The lobby's two rooms. */
export const demoLobbyRooms = (): RoomSummary[] => [
  { ...demoRoom(ORANGE), id: -78, host_medal_name: '', host_game_exp: 720, total_exp: 2160 },
  {
    ...demoRoom(WOOD),
    id: -79,
    title: '周末生存，从零开始',
    code: 'PLAY88',
    player_count: 2,
    host_medal_name: '',
    host_game_exp: 480,
    total_exp: 960,
  },
]

/** Puts the demo user into the team `ownTeam`, or into none if it is 0. Everybody else is in no team. */
export const demoTeams = (ownTeam = 0): RoomTeamsSnapshot => ({
  revision: 1,
  teams: [
    { id: 1, name: 'A队' },
    { id: 2, name: 'B队' },
  ],
  memberships: MEMBERS.map((userId) => ({
    user_id: userId,
    team_id: userId === SELF ? ownTeam : 0,
    revision: 1,
  })),
})
