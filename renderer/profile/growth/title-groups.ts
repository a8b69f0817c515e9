import type { GameGrowth, Medal } from '@vostrala/api/records/growth'

/** A game's ladder of titles and how far the user has come on it. */
export interface TitleGroup {
  game: string
  /** The highest title that the user owns. */
  current?: Medal
  next?: Medal
  exp: number
  /** The experience at which the current title was reached. 0 without a title. */
  start: number
  /** The progress from `start` to the next title, from 0 to 100. */
  percent: number
  /** Missing until the user has played the game. */
  stat?: GameGrowth
  /** False if the game has only honours. */
  hasNormalTitles: boolean
  honors: Medal[]
}

const byRequirement = (one: Medal, other: Medal) =>
  one.exp_required - other.exp_required || one.sort_order - other.sort_order || one.id - other.id

/** Returns the titles of each game. Games that the user has played come first. */
export function groupTitles(played: readonly GameGrowth[], catalogue: readonly Medal[]): TitleGroup[] {
  const stats = new Map(played.map((stat) => [stat.game, stat]))
  const titled = catalogue.filter(({ kind, game, owned }) => kind === 'exp' || (owned && game))
  return [...new Set([...stats.keys(), ...titled.map(({ game }) => game)])]
    .sort((one, other) => +stats.has(other) - +stats.has(one) || one.localeCompare(other, 'zh-CN'))
    .map((game) => groupOf(game, stats.get(game), catalogue))
    .filter(({ hasNormalTitles, honors }) => hasNormalTitles || honors.length > 0)
}

function groupOf(game: string, stat: GameGrowth | undefined, catalogue: readonly Medal[]): TitleGroup {
  const ladder = catalogue.filter((medal) => medal.kind === 'exp' && medal.game === game).sort(byRequirement)
  const current = ladder.findLast(({ owned }) => owned)
  const start = current?.exp_required ?? 0
  const next = ladder.find(({ owned, exp_required }) => !owned && (!current || exp_required > start))
  const exp = stat?.exp ?? ladder[0]?.current_exp ?? 0
  const step = (next?.exp_required ?? 0) - start
  return {
    game,
    current,
    next,
    exp,
    start,
    percent: step > 0 ? Math.min(Math.max(((exp - start) / step) * 100, 0), 100) : 100,
    stat,
    hasNormalTitles: ladder.length > 0,
    honors: catalogue.filter(
      (medal) => medal.kind === 'honor' && medal.owned && (!medal.game || medal.game === game),
    ),
  }
}
