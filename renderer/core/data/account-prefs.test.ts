import { expect, test } from 'vitest'
import { pickOption } from './account-prefs'

test.each([
  [['a', 'b', 'c'], 'c', 'b', 'b'],
  [['a', 'b'], 'b', 'gone', 'b'],
  [['a', 'b', ''], 'gone', '', 'a'],
  [[], 'a', null, ''],
])('of %j with fallback "%s" and stored "%s" the choice is "%s"', (options, fallback, stored, choice) => {
  expect(pickOption(options, fallback, stored)).toBe(choice)
})
