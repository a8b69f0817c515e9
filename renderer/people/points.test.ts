import { expect, test } from 'vitest'
import { pointText } from './points'

test.each([
  ['+7200点经验值', '120 积分'],
  ['60000 经验', '1,000 积分'],
  ['-30 经验', '0 积分'],
  ['获得 1.5 经验', '获得 0 积分'],
  ['徽章奖励', '头衔奖励'],
  ['岚霁旧版徽章同步', '加速器头衔同步'],
  ['岚霁经验同步', '加速器积分同步'],
  ['岚霁的朋友', '岚霁的朋友'],
])('%s reads %s', (text, shown) => {
  expect(pointText(text)).toBe(shown)
})
