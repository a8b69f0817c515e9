/*
 * Checks how matches become a bracket: their order within stages, the names of rounds, the lines
 * between rounds and the round shown first. The matches come from the `matchOf` fixture, and each
 * test sets only the fields that matter to it.
 */
import { expect, test } from 'vitest'
import { matchOf } from '../event.fixture'
import { orderStages, roundLabel } from './order'
import { bracketRounds, currentRound, leadsOn } from './rounds'

test('stages and matches stand in their order; a match of no stage is left out', () => {
  const stage = (id: number, ordinal: number) => ({
    id,
    ordinal,
    name: '',
    finished_count: 0,
    match_count: 0,
  })
  // Listed in the reverse of the expected order, so a result left unsorted fails. Match 6 with
  // ordinal 8 must come before match 5 with 9, and match 7 names a stage that isn't in the list.
  const matches = [
    matchOf(1, { bracket: 'group:2' }),
    matchOf(2, { bracket: 'group:10' }),
    matchOf(3, { bracket: 'winners' }),
    matchOf(4, { round: 2 }),
    matchOf(5, { ordinal: 9 }),
    matchOf(6, { ordinal: 8 }),
    matchOf(7, { stage_id: 3 }),
  ]
  // Stage 2 has the lower ordinal, so it comes first, and it is kept although it has no matches.
  const ordered = orderStages({ teams: [], stages: [stage(1, 2), stage(2, 1)], matches })
  expect(ordered.map(({ id, matches: own }) => [id, own.map((match) => match.id)])).toEqual([
    [2, []],
    [1, [6, 5, 4, 3, 2, 1]],
  ])
})

// A group's number is taken from its bracket, as 3 from 'group:3'. The grand final's second round
// is called a replay instead of being numbered.
test.each([
  ['main', 1, '第 1 轮'],
  ['group:3', 2, '第 3 小组 · 第 2 轮'],
  ['winners', 1, '胜者组 · 第 1 轮'],
  ['losers', 4, '败者组 · 第 4 轮'],
  ['grand_final', 1, '总决赛'],
  ['grand_final', 2, '总决赛重赛'],
  ['consolation', 1, '季军赛'],
])('round %s %i is called %s', (bracket, round, label) => {
  expect(roundLabel(bracket, round)).toBe(label)
})

test('lines are drawn where winners go, and nowhere else', () => {
  // Builds one track from the number of matches in each round: 4, 2, 1 gives four matches in round
  // 1, two in round 2 and one in round 3.
  const rounds = (bracket: string, ...sizes: number[]) =>
    bracketRounds(
      sizes.flatMap((size, index) =>
        Array.from({ length: size }, () => matchOf(0, { bracket, round: index + 1 })),
      ),
    )[0]!
  const lines = (track: ReturnType<typeof rounds>) =>
    track.map((round, index) => leadsOn(round, track[index + 1]))
  // Half as many matches in the next round gives 'pairs', and as many gives 'straight', but the
  // latter only among the losers. Groups get no lines even at 2 to 1, nor does a last round.
  expect(lines(rounds('main', 4, 2, 1))).toEqual(['pairs', 'pairs', null])
  expect(lines(rounds('losers', 2, 2, 1))).toEqual(['straight', 'pairs', null])
  expect(lines(rounds('main', 2, 2))).toEqual([null, null])
  expect(lines(rounds('group:1', 2, 1))).toEqual([null, null])

  // Sizes 2 and 1 alone would give 'pairs'. Setting a winner in the first match, without changing
  // the next one, must remove the lines.
  const crossed = rounds('main', 2, 1)
  crossed[0]!.matches[0]!.winner_team_id = 7
  expect(lines(crossed)).toEqual([null, null])
})

test('the bracket opens at the round that is being played', () => {
  const done = { status: 'finished' }
  // Round 1 is always finished here, so the given fields start at round 2.
  const track = (...last: object[]) =>
    bracketRounds([
      matchOf(1, done),
      ...last.map((fields, index) => matchOf(2, { round: index + 2, ...fields })),
    ])[0]!
  // The result is an index from 0: with only round 1 marked finished it is 1, the second round.
  // When all are finished, it stays at the last, 2.
  expect(currentRound(track({}, {}))).toBe(1)
  expect(currentRound(track(done, done))).toBe(2)
})
