import type { EventMatch } from '@vostrala/api/records/events'

export interface Round {
  bracket: string
  round: number
  matches: EventMatch[]
}

/** Splits ordered matches into brackets, and each bracket into its rounds. */
export function bracketRounds(matches: EventMatch[]): Round[][] {
  const tracks: Round[][] = []
  for (const match of matches) {
    const { bracket, round } = match
    let track = tracks.at(-1)
    if (track?.[0]?.bracket !== bracket) tracks.push((track = []))
    if (track!.at(-1)?.round !== round) track!.push({ bracket, round, matches: [] })
    track!.at(-1)!.matches.push(match)
  }
  return tracks
}

/** Returns the index of the first round with an unfinished match, or of the last round if all have finished. */
export function currentRound(rounds: Round[]): number {
  const open = rounds.findIndex(({ matches }) => matches.some(({ status }) => status !== 'finished'))
  return open < 0 ? rounds.length - 1 : open
}

/** Whether the winner of each match plays in the match that follows it. Teams that aren't known yet count as a yes. */
const winnersArrive = (round: Round, next: Round, feeders: number) =>
  round.matches.every(({ winner_team_id: winner }, index) => {
    const { home_team_id: home, away_team_id: away } = next.matches[Math.floor(index / feeders)]!
    return !winner || !home || !away || winner === home || winner === away
  })

/**
 * Returns which lines connect a round to the next: 'pairs' if two matches lead into one, 'straight' if one leads into
 * one, as in the losers' bracket. Null if the winners don't advance like that, for example in groups.
 */
export function leadsOn(round: Round, next: Round | undefined): 'pairs' | 'straight' | null {
  if (!next || round.bracket.startsWith('group:')) return null
  const feeders = round.matches.length / next.matches.length
  if (feeders !== 2 && !(feeders === 1 && round.bracket === 'losers')) return null
  if (!winnersArrive(round, next, feeders)) return null
  return feeders === 2 ? 'pairs' : 'straight'
}

const commonDivisor = (a: number, b: number): number => (b === 0 ? a : commonDivisor(b, a % b))

/** Returns a number of rows that the matches of each round can share evenly. */
export const sharedRows = (rounds: Round[]): number =>
  rounds
    .map(({ matches }) => matches.length)
    .reduce((rows, size) => (rows * size) / commonDivisor(rows, size), 1)
