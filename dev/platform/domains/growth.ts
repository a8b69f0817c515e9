/*
 * Shows players their experience, medals and rank, and lets them choose the medals they wear. The
 * figures come from the per-game records in `user.games` and the awards in `user.medals`; the one
 * thing changed here is `user.worn`, the list of displayed medals. The leaderboard is worked out
 * afresh from all users on each request.
 */
import type { Growth, LeaderboardPage, Medal } from '@vostrala/api/records/growth'
import type { Items } from '@vostrala/api/records/page'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { User } from '../world/people'
import { gameExp, personRow } from './person'
import { MONTHLY_CAP } from './rooms/settle'

export function growthRoutes(world: World, api: Routes) {
  const owned = (user: User) =>
    world.medals.flatMap((medal) => {
      // The award's fields are laid over the medal's. Medals without an award vanish from the
      // list, and the rest keep the order of `world.medals`.
      const award = user.medals.get(medal.id)
      return award ? [{ ...medal, ...award }] : []
    })

  api.signedIn('GET /me/growth', (_call, user): Growth => {
    // These rows still carry `month_minutes`, so the reply below picks its fields by name for each
    // list.
    const games = [...user.games].map(([game, record]) => ({ game, ...record }))
    const sum = (field: 'exp' | 'minutes' | 'rooms_played') =>
      games.reduce((total, game) => total + game[field], 0)
    return {
      totals: { exp: sum('exp'), minutes: sum('minutes'), rooms_played: sum('rooms_played') },
      games: games.map(({ game, exp, minutes, rooms_played }) => ({ game, exp, minutes, rooms_played })),
      medals: owned(user),
      medal_displays: user.worn,
      monthly: {
        cap_minutes: MONTHLY_CAP,
        exp_per_minute: 1,
        per_game: games.map(({ game, month_minutes }) => ({ game, used_minutes: month_minutes })),
      },
    }
  })

  api.signedIn('GET /me/exp-ledger', (call, user) => {
    const game = call.query.get('game')
    const rows = world.ledger.filter((row) => row.user_id === user.id && (!game || row.game === game))
    return call.page([...rows].reverse(), 50)
  })

  api.signedIn('GET /medals', (_call, user): Items<Medal> => ({
    items: world.medals.map((medal) => ({
      ...medal,
      current_exp: gameExp(user, medal.game),
      owned: user.medals.has(medal.id),
    })),
  }))

  api.signedIn('PUT /me/medal-displays/{game}', (call, user) => {
    const game = call.param('game')
    const honors = call.numbers('honor_medal_ids')
    const main = call.number('normal_medal_id')
    if (honors.length > 3) refuse(400, 'too_many_honors', '每款游戏最多展示 3 个荣誉头衔')
    // The kind must match as well: an 'exp' medal can't take an honor place, nor the other way
    // round.
    const owns = (id: number, kind: Medal['kind']) =>
      user.medals.has(id) && world.medals.some((medal) => medal.id === id && medal.kind === kind)
    // A missing or zero main medal and an empty honor list both pass, so a player can clear the
    // game's titles by sending neither.
    if ((main && !owns(main, 'exp')) || !honors.every((id) => owns(id, 'honor'))) {
      refuse(400, 'medal_not_owned', '还没有获得这个头衔')
    }
    const wear = (medal_id: number, slot: number) => ({ game, medal_id, slot })
    // Slot 0 belongs to the main medal. Main 7 with honors 12 and 9 gives slots 0, 1 and 2;
    // without a main medal the honors still start at 1.
    const chosen = [...(main ? [wear(main, 0)] : []), ...honors.map((id, index) => wear(id, index + 1))]
    // Chats show only the first title of the list, so a change of titles must not change the order of the games.
    const games = new Set([...user.worn.map((worn) => worn.game), game])
    // A game that is already worn keeps its place, since a Set keeps the order of insertion, and a
    // new game goes to the end.
    user.worn = [...games].flatMap((each) =>
      each === game ? chosen : user.worn.filter((worn) => worn.game === each),
    )
    return { items: user.worn }
  })

  api.signedIn('GET /leaderboard', (call, user): LeaderboardPage => {
    const game = call.query.get('game')
    const club = Number(call.query.get('club_id'))
    // Any value but 'all', and a missing one too, means the current month.
    const month = call.query.get('period') !== 'all'
    // Users without experience are dropped before the ranks are given. Equal experience still gets
    // different ranks, in the order of `world.users`.
    const rows = [...world.users.values()]
      .filter((entry) => !club || world.membership(entry.id, club))
      .map((entry) => {
        const records = [...entry.games]
          .filter(([code]) => !game || code === game)
          .map(([, record]) => record)
        const minutes = records.reduce((sum, one) => sum + (month ? one.month_minutes : one.minutes), 0)
        // The records hold no monthly experience, so minutes stand in at one point each: 90
        // minutes this month rank as 90.
        const exp = month ? minutes : records.reduce((sum, one) => sum + one.exp, 0)
        return { user: entry, exp, minutes }
      })
      .filter((row) => row.exp > 0)
      .sort((one, other) => other.exp - one.exp)
      .map((row, index) => ({
        rank: index + 1,
        exp: row.exp,
        minutes: row.minutes,
        ...personRow(world, row.user),
      }))
    // Is -1 for a user without a rank, who then gets null and an empty `around`. Index 4 shows the
    // rows 2 to 6; index 0 has nobody above and shows three rows at most.
    const place = rows.findIndex((row) => row.user_id === user.id)
    return {
      items: rows.slice(0, 50),
      me: rows[place] ?? null,
      around: place < 0 ? [] : rows.slice(Math.max(place - 2, 0), place + 3),
      total: rows.length,
    }
  })
}
