import { avatarCatalogue } from '@vostrala/api/avatars/catalogue'
import { seededRandom } from '../pictures/seed'
import type { Clock } from './clock'
import { DAY } from './clock'
import { FIRST_CLUB, type Membership } from './clubs'
import { gameTags } from './games'
import type { Medal } from './medals'
import { createUser, type User } from './people'

const FIRST_REGULAR = 3001
const CLUBS = 5

const manners = ['深夜', '周末', '隔壁', '退役', '佛系', '暴躁', '迷路', '咸鱼']
const trades = ['矿工', '舵手', '司机', '法师', '站长', '雀神', '奶妈']
const names = [
  '今天也要准时下班上号的打工人',
  'xX_NightOwl_09_Xx',
  '鲸',
  ...manners.flatMap((manner) => trades.map((trade) => manner + trade)),
]

/** Players who appear only on the leaderboard. They fill it, and their scores aren't easy to beat. */
export function seedRegulars(clock: Clock, medals: Medal[]): User[] {
  return names.map((nickname, index) => {
    const random = seededRandom(nickname)
    const user = createUser(clock, FIRST_REGULAR + index, nickname)
    const preset = avatarCatalogue[index % avatarCatalogue.length]!
    if (index % 3 === 0) user.avatar_url = `/media/presets/${preset.slug}`
    if (index === 2) user.avatar_url = ''

    // Every fifth player has the same score as the one before.
    const month = 16_400 - (index - (index % 5 === 4 ? 1 : 0)) * 120
    const games = Object.keys(gameTags).sort(() => random() - 0.5)
    for (const [place, game] of games.slice(0, 3).entries()) {
      const month_minutes = Math.floor(month / 3)
      const minutes = month_minutes + Math.floor(random() * 9_000) + (place ? 0 : 50_000)
      const rooms_played = Math.ceil(minutes / 110)
      user.games.set(game, { exp: minutes, minutes, rooms_played, month_minutes })
      const earned = medals.filter(
        (medal) => medal.kind === 'exp' && medal.game === game && medal.exp_required <= minutes,
      )
      const honors = medals.filter((medal) => medal.kind === 'honor' && !medal.game && random() > 0.8)
      for (const { id } of [...earned, ...honors])
        user.medals.set(id, { awarded_at: clock.iso(-random() * 200 * DAY), note: '' })
      if (place > 0 && random() > 0.5) continue
      const shown = [earned[Math.floor(random() * earned.length)]!, ...honors.slice(0, 2)]
      user.worn.push(...shown.map(({ id }, slot) => ({ game, medal_id: id, slot })))
    }
    return user
  })
}

export const seedRegularMemberships = (clock: Clock, regulars: User[]): Membership[] =>
  regulars.map((user, index) => ({
    club_id: FIRST_CLUB + (index % CLUBS),
    user_id: user.id,
    access_until: clock.iso(30 * DAY),
    joined_at: clock.iso(-90 * DAY),
    banned_at: null,
  }))
