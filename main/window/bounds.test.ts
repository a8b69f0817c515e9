/*
 * Checks where a window opens for a saved place and a set of displays. The saved states are
 * maximized and the default isn't, so that flag also shows which of the two was used.
 */
import { expect, test } from 'vitest'
import { restoreWindowBounds } from './bounds'

const display = (x: number, width = 1920, height = 1040) => ({ workArea: { x, y: 0, width, height } })
const primary = display(0)
const standard = { width: 1400, height: 760 }
const minimum = { width: 380, height: 560 }
const centred = { x: 260, y: 140, ...standard }
const saved = (x: number, y: number, width = 1000, height = 700) => ({
  bounds: { x, y, width, height },
  maximized: true,
})

// At x 1820, 1920 - 1820 = 100 px of the strip show, less than the 120 needed. x 1800 shows just
// enough and moves to 1920 - 1000 = 920. In the last case both displays show 500 px, and the first
// in the list wins the tie.
test.each([
  ['nothing saved', null, [primary], centred, false],
  ['as it was left', saved(100, 50), [primary], saved(100, 50).bounds, true],
  ['its display is gone', saved(2500, 50), [primary], centred, false],
  ['only 100 px of the title strip show', saved(1820, 50), [primary], centred, false],
  [
    '120 px of it show: pulled back in',
    saved(1800, 50),
    [primary],
    { x: 920, y: 50, width: 1000, height: 700 },
    true,
  ],
  ['above the screen: nothing to grab', saved(100, -40), [primary], centred, false],
  [
    'larger than the display',
    saved(10, 10, 3000, 2000),
    [primary],
    { x: 0, y: 0, width: 1920, height: 1040 },
    true,
  ],
  [
    'half on each of two displays',
    saved(1420, 0),
    [primary, display(1920)],
    { x: 920, y: 0, width: 1000, height: 700 },
    true,
  ],
])('%s', (_case, state, displays, bounds, maximized) => {
  expect(restoreWindowBounds(state, displays, primary, standard, minimum)).toEqual({ bounds, maximized })
})
