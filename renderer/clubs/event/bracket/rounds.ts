import type { EventMatch } from '@vostrala/api/records/events'

export interface Round {
  bracket: string
  round: number
  matches: EventMatch[]
}

/** Ordered matches, cut into the rounds of each bracket. */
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

/** The round that is being played, else the next; the last when all is over. */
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
 * How a round leads into the next, as far as its lines may say so: two matches into one, or, among those who have lost
 * once, one into one. Groups play on whoever wins.
 */
export function leadsOn(round: Round, next: Round | undefined): 'pairs' | 'straight' | null {
  if (!next || round.bracket.startsWith('group:')) return null
  const feeders = round.matches.length / next.matches.length
  if (feeders !== 2 && !(feeders === 1 && round.bracket === 'losers')) return null
  if (!winnersArrive(round, next, feeders)) return null
  return feeders === 2 ? 'pairs' : 'straight'
}

const commonDivisor = (a: number, b: number): number => (b === 0 ? a : commonDivisor(b, a % b))

/** So many rows that the matches of each round can divide them evenly. */
export const sharedRows = (rounds: Round[]): number =>
  rounds
    .map(({ matches }) => matches.length)
    .reduce((rows, size) => (rows * size) / commonDivisor(rows, size), 1)
