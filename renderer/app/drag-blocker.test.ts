import { expect, test } from 'vitest'
import { blockStrayDrags } from './drag-blocker'

blockStrayDrags()

test.each([
  ['a picture', '<img id="it">', true],
  ['a link’s text', '<a><b id="it">text</b></a>', true],
  ['a picture in a part made for dragging', '<div draggable="true"><img id="it"></div>', false],
  ['plain text', '<p id="it">text</p>', false],
])('dragging %s', (_case, html, blocked) => {
  document.body.innerHTML = html
  const drag = new Event('dragstart', { bubbles: true, cancelable: true })
  const it = document.querySelector('#it')!
  const target = it.firstChild ?? it
  target.dispatchEvent(drag)
  expect(drag.defaultPrevented).toBe(blocked)
})
