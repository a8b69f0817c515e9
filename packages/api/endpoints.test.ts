/*
 * Checks how the operation tables turn arguments into an `ApiCall`. One mock adapter serves all
 * four APIs, so each test looks at what reached `send`, and no request leaves the process.
 */
import { expect, test, vi } from 'vitest'
import * as families from '.'
import type { ApiAdapter, ApiCall } from './endpoints'

const send = vi.fn<ApiAdapter>(async () => ({}))
const rooms = families.createRoomApi(send)
const community = families.createCommunityApi(send)
const content = families.createContentApi(send)
const login = families.createPublicApi(send)
const { signal } = new AbortController()

// Each row gives a title, a call and just the fields of the request that matter to it. Other
// fields, such as `slow`, aren't compared.
test.each<[string, () => Promise<unknown>, Partial<ApiCall>]>([
  ['a query', () => community.listClubs({ page: 2 }), { method: 'GET', path: '/clubs', query: { page: 2 } }],
  [
    'parameters, a query and a signal',
    () => community.playerRatings(7, { page_size: 20 }, { signal }),
    { path: '/players/7/ratings', query: { page_size: 20 }, signal },
  ],
  [
    'a signal alone',
    () => rooms.playerRoomGetRoom(7, { signal }),
    { path: '/rooms/7', query: undefined, signal },
  ],
  [
    'two parameters',
    () => content.deletePackSticker(3, 0),
    { method: 'DELETE', path: '/admin/sticker-packs/3/stickers/0', body: undefined, noReply: true },
  ],
  [
    'a parameter that needs encoding',
    () => content.getPublicHelpArticle('怎么/开房 ?'),
    { path: '/public/support/articles/%E6%80%8E%E4%B9%88%2F%E5%BC%80%E6%88%BF%20%3F' },
  ],
  ['a body', () => rooms.playerRoomLockRoom(7, { locked: true }), { method: 'POST', body: { locked: true } }],
  ['no body', () => community.cancelRegistration(7), { method: 'POST', body: undefined }],
  ['a body that is never missing', () => login.startBinding('qq'), { body: {} }],
])('%s', async (_case, call, request) => {
  // The mock is shared, so calls from earlier rows would break the exact count below.
  send.mockClear()
  await call()
  expect(send).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(request))
})

test.each(['..', '.', ''])('the parameter "%s" reaches no other endpoint', async (slug) => {
  send.mockClear()
  // Operations are async, so the error thrown while the path is built arrives as a rejection.
  await expect(content.getPublicHelpArticle(slug)).rejects.toThrow('接口地址超出 API 范围')
  expect(send).not.toHaveBeenCalled()
})
