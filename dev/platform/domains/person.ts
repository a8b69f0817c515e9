import type { PresenceState } from '@vostrala/api/records/social'
import type { World } from '../world'
import type { User } from '../world/people'
import { participants } from './chat/threads'
import { onlineCount } from './clubs/access'

/** The titles that a user wears, with their looks, as lists of people contain them. */
function wornTitles(world: World, user: User) {
  return user.worn.flatMap((worn) => {
    const medal = world.medals.find((entry) => entry.id === worn.medal_id)
    if (!medal) return []
    const { name, icon_url, rarity, color, description } = medal
    return [{ user_id: user.id, ...worn, name, icon_url, rarity, color, description }]
  })
}

/** Everything that a lookup returns about a user. */
export function personRow(world: World, user: User) {
  const { id, nickname, avatar_url } = user
  return { id, user_id: id, nickname, avatar_url, medal_displays: wornTitles(world, user) }
}

/** The titles worn for one game, in the flat form of room members and hosts. */
export function titleFields(world: World, user: User, game: string) {
  const titles = wornTitles(world, user).filter((title) => title.game === game)
  const main = titles.find((title) => title.slot === 0)
  return {
    medal_name: main?.name ?? '',
    medal_icon_url: main?.icon_url ?? '',
    medal_color: main?.color ?? '',
    medal_rarity: main?.rarity ?? 'common',
    honor_medals: titles
      .filter((title) => title.slot > 0)
      .map(({ medal_id, name, icon_url, color, rarity }) => ({
        id: medal_id,
        name,
        icon_url,
        color,
        rarity,
      })),
  }
}

export const gameExp = (user: User | undefined, game: string) => user?.games.get(game)?.exp ?? 0

/** What others may see of somebody's presence. */
export function presenceOf(world: World, userId: number): PresenceState {
  if (world.social.preferences.get(userId)?.presence_visible === false) return 'unknown'
  return world.hub.isOnline(userId) ? 'online' : (world.user(userId)?.presence ?? 'unknown')
}

/** Tells friends and club staff about a user's presence, and everybody about the clubs' new online counts. */
export function announcePresence(world: World, userId: number) {
  const { hub, social, memberships, threads } = world
  const presence = presenceOf(world, userId)
  hub.push(social.friends.get(userId)?.keys() ?? [], { type: 'push.presence', user_id: userId, presence })
  for (const thread of threads.values()) {
    if (thread.kind !== 'club_service' || thread.member_user_id !== userId) continue
    const staff = participants(world, thread).filter((id) => id !== userId)
    hub.push(staff, {
      type: 'push.steward.presence',
      user_id: userId,
      service_member_user_id: userId,
      presence: presence === 'online' ? 'online' : 'offline',
    })
  }
  const clubs = memberships.filter((entry) => entry.user_id === userId).map((entry) => entry.club_id)
  if (!clubs.length) return
  const club_online_counts = Object.fromEntries(clubs.map((id) => [id, onlineCount(world, id)]))
  hub.broadcast({ type: 'push.resources', domains: ['clubs', 'club-detail'], club_online_counts })
}
