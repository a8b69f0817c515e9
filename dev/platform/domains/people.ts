/*
 * Answers lookups of users by id, by list of ids and by passport ID. The routes read the shared
 * world and change nothing in it. Ratings aren't stored one by one: `ratingsOf` builds them from
 * the host's id and rating count whenever they are requested.
 */
import type { PlayerCard, PlayerLookup, PlayerRatings } from '@vostrala/api/records/social'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { User } from '../world/people'
import { personRow } from './person'
import { isBlockedBetween } from './social'

/** Finds people, and returns their cards and how guests have rated their rooms. */
export function peopleRoutes(world: World, api: Routes) {
  const comments = ['房主很耐心', '网络稳，人也好', '语音有点小', '', '下次还来']

  function find(id: number): User {
    return world.user(id) ?? refuse(404, 'player_not_found', '找不到这位玩家')
  }

  // Uses no randomness, so the pages of one list fit together as long as the users stay the same.
  // Host 7 gets the ids 7000, 7001 and so on, and every fifth score, starting with the third, is 4
  // instead of 5.
  function ratingsOf(host: User): (PlayerRatings['items'][number] & { id: number })[] {
    const guests = [...world.users.values()].filter((user) => user.id !== host.id)
    return Array.from({ length: host.host_rating_count }, (_, index) => {
      // Steps through the other users three at a time and wraps around. With 10 guests, host 7
      // starts at guest 7 and goes on with guest 0. Without any guests the result is undefined,
      // and the rater's id becomes 0.
      const rater = guests[(host.id + index * 3) % guests.length]
      return {
        id: host.id * 1_000 + index,
        score: index % 5 === 2 ? 4 : 5,
        comment: comments[(host.id + index) % comments.length] ?? '',
        rater_user_id: rater?.id ?? 0,
        rater_nickname: rater?.nickname,
      }
    })
  }

  api.signedIn('GET /users', (call) => ({
    items: (call.query.get('ids') ?? '').split(',').flatMap((id) => {
      // Ids without a user are left out, so the answer can be shorter than the request. The order
      // is kept, and a repeated id gives a repeated row.
      const user = world.user(Number(id))
      return user ? [personRow(world, user)] : []
    }),
  }))

  api.signedIn('GET /players/{id}', (call, viewer): PlayerCard => {
    const user = find(call.id())
    const { id, nickname, avatar_url, passport_id, host_rating, host_rating_count } = user
    const played = [...user.games.values()]
    return {
      player: { id, nickname, avatar_url, passport_id, host_rating, host_rating_count },
      totals: {
        exp: played.reduce((sum, game) => sum + game.exp, 0),
        minutes: played.reduce((sum, game) => sum + game.minutes, 0),
        rooms_played: played.reduce((sum, game) => sum + game.rooms_played, 0),
      },
      medal_displays: personRow(world, user).medal_displays,
      blocked: world.social.blocks.get(viewer.id)?.has(id) ?? false,
    }
  })

  api.signedIn('GET /players/{id}/ratings', (call): PlayerRatings => {
    const user = find(call.id())
    // The average comes from the user's stored rating and isn't calculated from the generated
    // items.
    return {
      summary: { average: user.host_rating, total: user.host_rating_count },
      ...call.page(ratingsOf(user)),
    }
  })

  api.signedIn('GET /players/by-passport/{passportID}', (call, viewer) => {
    const user = [...world.users.values()].find((entry) => entry.passport_id === call.param('passportID'))
    // A block gives the same answer as an unknown passport ID, so the viewer can't tell the two
    // apart.
    if (!user || isBlockedBetween(world, viewer.id, user.id)) {
      refuse(404, 'player_not_found', '没有找到这个通行证 ID')
    }
    const { id, nickname, avatar_url, passport_id } = user
    const lookup: PlayerLookup & { player: { nickname: string; avatar_url: string } } = {
      player: { id, nickname, avatar_url, passport_id },
      is_self: id === viewer.id,
      is_friend: world.social.friends.get(viewer.id)?.has(id) ?? false,
    }
    return lookup
  })
}
