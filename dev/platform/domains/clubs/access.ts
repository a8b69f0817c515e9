import type { World } from '../../world'

type MembershipState = 'banned' | 'active' | 'expired' | 'joined' | 'none'

export function membershipState(world: World, userId: number, clubId: number): MembershipState {
  const entry = world.membership(userId, clubId)
  if (!entry) return 'none'
  if (entry.banned_at) return 'banned'
  if (!entry.access_until) return 'joined'
  return Date.parse(entry.access_until) > world.clock.now() ? 'active' : 'expired'
}

export function onlineCount(world: World, clubId: number): number {
  const members = world.memberships.filter((entry) => entry.club_id === clubId)
  return members.filter(
    ({ user_id }) => world.hub.isOnline(user_id) || world.user(user_id)?.presence === 'online',
  ).length
}

/** Whether the user is an active member of any club. All such members may enter the rooms of the lobby. */
export function isMemberAnywhere(world: World, userId: number): boolean {
  return world.clubs.some((club) => membershipState(world, userId, club.id) === 'active')
}
