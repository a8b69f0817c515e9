import type { EventBracket, EventMatch } from '@vostrala/api/records/events'

/** The brackets in the order in which they are shown. Groups come after them. */
const brackets = ['main', 'winners', 'losers', 'grand_final', 'consolation']
const placeOf = (bracket: string) =>
  brackets.includes(bracket) ? brackets.indexOf(bracket) : brackets.length

const inOrder = (a: EventMatch, b: EventMatch) =>
  placeOf(a.bracket) - placeOf(b.bracket) ||
  a.bracket.localeCompare(b.bracket) ||
  a.round - b.round ||
  a.ordinal - b.ordinal

export function orderStages(bracket: EventBracket | null) {
  const { stages, matches } = bracket ?? { stages: [], matches: [] }
  const ordered = matches.toSorted(inOrder)
  return stages
    .toSorted((a, b) => a.ordinal - b.ordinal)
    .map((stage) => ({ ...stage, matches: ordered.filter(({ stage_id }) => stage_id === stage.id) }))
}

export function roundLabel(bracket: string, round: number): string {
  if (bracket === 'grand_final') return round === 1 ? '总决赛' : '总决赛重赛'
  if (bracket === 'consolation') return '季军赛'
  const group = /^group:(.+)$/.exec(bracket)?.[1]
  const part = group ? `第 ${group} 小组` : { winners: '胜者组', losers: '败者组' }[bracket]
  return `${part ? `${part} · ` : ''}第 ${round} 轮`
}
