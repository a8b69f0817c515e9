import { expect, test } from 'vitest'
import { scrubEvent } from './scrub'

const page = 'https://windows/room/:id'
const node = (attributes: object) => ({
  type: 2,
  data: { node: { childNodes: [{ tagName: 'x', attributes }] } },
})

test.each([
  [{ class: 'a', 'data-id': '7', title: 'x', 'ARIA-Label': 'x', alt: 'x', value: 'x' }, { class: 'a' }],
  [
    { src: 'https://x/a.png?token=1#b', width: 5 },
    { src: 'https://x/a.png', width: 5 },
  ],
  [{ srcset: 'a.png?x=1 1x, b.png#y 2x' }, { srcset: 'a.png 1x, b.png 2x' }],
  [{ href: '/room/42', 'xlink:href': '#icon' }, {}],
  [
    { rel: 'stylesheet', href: 'a.css?x' },
    { rel: 'stylesheet', href: page },
  ],
])('attributes %j become %j', (attributes, expected) => {
  expect(scrubEvent(node(attributes), page)).toEqual(node(expected))
})

test('attribute changes stay a list, and page addresses are the anonymous one', () => {
  const change = { id: 3, attributes: { title: 'x', class: 'b' } }
  expect(scrubEvent({ type: 3, data: { attributes: [change], removes: [] } }, page)).toEqual({
    type: 3,
    data: { attributes: [{ id: 3, attributes: { class: 'b' } }], removes: [] },
  })
  expect(scrubEvent({ type: 3, data: { attributes: [] } }, page)).toEqual({
    type: 3,
    data: { attributes: [] },
  })
  expect(scrubEvent({ type: 4, data: { href: 'file:///c/me/index.html#/room/42' } }, page)).toEqual({
    type: 4,
    data: { href: page },
  })
})
