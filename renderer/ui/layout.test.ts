import { expect, test } from 'vitest'
import { matchesLayoutQuery, type LayoutQuery } from './layout'

test.each<[number, LayoutQuery[], LayoutQuery[]]>([
  [480, ['down-xs', 'login-compact'], ['up-xs']],
  [720, ['navigation-bottom', 'down-md'], ['navigation-top', 'navigation-icons', 'up-md']],
  [721, ['navigation-top', 'navigation-icons', 'up-md'], ['navigation-bottom', 'down-md']],
  [960, ['navigation-icons'], ['up-lg']],
  [961, ['navigation-top', 'up-lg'], ['navigation-icons']],
  [-1, [], ['down-xs', 'up-xs']],
  [Infinity, [], ['up-xl']],
  [NaN, [], ['down-xl', 'up-xs']],
])('a main window %d px wide', (width, yes, no) => {
  expect(yes.filter((query) => !matchesLayoutQuery(width, query))).toEqual([])
  expect(no.filter((query) => matchesLayoutQuery(width, query))).toEqual([])
})
