import { expect, test } from 'vitest'
import { loadPointsRange, parsePointsRange, pointsRangeLabel, savePointsRange } from './points-range'

const BOUNDS = '积分需填写 0 到 2147483647 之间的整数'
const KEY = 'vsl.pref.3.create-room.points.mine'

test.each([
  ['', ' ', '不限'],
  [' 100 ', '', '100 分及以上'],
  ['', '500', '0–500 分'],
  ['', '0', '0–0 分'],
  ['200', '200', '200–200 分'],
  ['2147483647', '', '2147483647 分及以上'],
  ['2147483648', '', BOUNDS],
  ['', 'invalid', BOUNDS],
  ['1.5', '', BOUNDS],
  ['-3', '', BOUNDS],
  ['0x10', '', BOUNDS],
  ['300', '200', '最低积分不能高于最高积分'],
])('"%s" to "%s" reads %s', (min, max, text) => {
  const { range, error } = parsePointsRange({ min, max })
  expect(error || pointsRangeLabel(range)).toBe(text)
})

test('the last valid range is remembered for each user and game', () => {
  savePointsRange(3, 'mine', { min: '0', max: '' })
  savePointsRange(3, 'mine', { min: '5', max: '1' })
  expect(localStorage.getItem(KEY)).toBe('{"min_points":0,"max_points":null}')
  const loaded = [loadPointsRange(3, 'mine'), loadPointsRange(4, 'mine'), loadPointsRange(3, 'race')]
  expect(loaded.map(({ min }) => min)).toEqual(['0', '', ''])
})

test.each(['{', 'null', '[1,2]', '{"min_points":"5"}', '{"min_points":5,"max_points":1}'])(
  'a stored %s loads as the empty form',
  (text) => {
    localStorage.setItem(KEY, text)
    expect(loadPointsRange(3, 'mine')).toEqual({ min: '', max: '' })
  },
)
