/*
 * Checks how experience becomes points, 60 to 1, in texts and in numbers.
 */
import { expect, test } from 'vitest'
import { pointDelta, points, pointText } from './points'

// 1,6000 isn't grouped in threes, so only 6000 is converted: `1,` stays and 100 follows.
test.each([
  ['+7200点经验值', '120 积分'],
  ['60000 经验', '1,000 积分'],
  ['10,000 经验', '166 积分'],
  ['-1,200,000.5点经验', '-20,000 积分'],
  ['名次 1,6000 经验', '名次 1,100 积分'],
  ['赛季 2024,600 经验', '赛季 2024,10 积分'],
  ['-30 经验', '0 积分'],
  ['获得 1.5 经验', '获得 0 积分'],
  ['徽章奖励', '头衔奖励'],
  ['岚霁旧版徽章同步', '加速器头衔同步'],
  ['岚霁经验同步', '加速器积分同步'],
  ['岚霁的朋友', '岚霁的朋友'],
])('%s reads %s', (text, shown) => {
  expect(pointText(text)).toBe(shown)
})

// Totals round down and changes towards zero: -90 is -1.5 points, hence -2 and -1.
test.each([
  [59, 0, '0'],
  [60, 1, '1'],
  [-1, -1, '0'],
  [-90, -2, '-1'],
  [NaN, NaN, '0'],
])('%d experience is a total of %d and a change of %s', (experience, total, change) => {
  expect([points(experience), pointDelta(experience)]).toEqual([total, change])
})
