import { expect, test } from 'vitest'
import { findDeepLink, parseDeepLink } from './deep-link'

test.each([
  ['VOSTRALA://ROOM/ab12cd', { kind: 'room', roomCode: 'AB12CD' }],
  ['vostrala://room/ab1', null],
  ['vostrala://room/ab12cd/', null],
  ['vostrala://event/Summer-Cup/', { kind: 'event', slug: 'summer-cup' }],
  ['vostrala://event/summer-cup，快来', { kind: 'event', slug: 'summer-cup' }],
  ['vostrala://event/summer_cup', null],
  ['vostrala://event/summer--cup', null],
  ['vostrala://event/summer-cup?from=mail', null],
  [`vostrala://event/${'a'.repeat(81)}`, null],
  ['vostrala://payment/return?order_no=VSL_1-a&paid=1', { kind: 'payment', orderNo: 'VSL_1-a' }],
  ['vostrala://payment/return/?order_no=VSL1', null],
  ['vostrala://payment/return', null],
  ['vostrala://me@payment/return?order_no=VSL1', null],
  ['vostrala://realname/return', { kind: 'realname' }],
  ['vostrala://realname/return#done', null],
  ['vostrala://open/any/path?x=1', { kind: 'open' }],
  ['vostrala://settings', null],
  ['vostrala:open', null],
  ['https://open/', null],
])('%s', (text, link) => {
  expect(parseDeepLink(text)).toEqual(link)
})

test('finds the link among the arguments of a start', () => {
  expect(findDeepLink(['client.exe', '--reset-window', 'Vostrala://open'])).toBe('Vostrala://open')
})
