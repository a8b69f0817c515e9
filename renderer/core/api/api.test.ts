/*
 * Runs the API layer for real, with only `fetch` and the desktop bridge replaced. Each request is
 * logged in `sent` and answered from `answers` by method and path, so a test sets its answers,
 * calls the API, and then checks the result, the number of requests and the cached data.
 * `beforeEach` empties both and signs in user 7 with a new token. Much of it is about timing:
 * saves that overlap, answers that get lost, and accounts that change while a request is under
 * way.
 */
import { ApiError } from '@vostrala/api/error'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { accountKey, installDataLayer, queryCache, useAccount } from '../data'
import { usePeople } from '../directories'
import { setClientOnlineId, setToken, settleVerification, verificationOpen } from '../request'
import { fetchResource } from '../resources'
import { socialPreferencesQuery } from '../social-preferences'
import { api, defineMutation, verificationApi } from '.'
import { repeatable } from './mutation'

installDataLayer(createApp({ render: () => null }))

type Answer = (body: unknown, url: URL) => unknown
/** The server's answers by method and path. An answer of `undefined` is sent as a 204. */
let answers: Record<string, Answer>
/**
 * Calls in the order they were made, such as `GET /clubs`. The query string is left out, so all
 * pages of a list count as the same call.
 */
const sent: string[] = []
const timesSent = (call: string) => sent.filter((one) => one === call).length
const reportLowRating = vi.fn()

const user = (fields = {}) => ({ id: 7, nickname: '旧名', avatar_url: '', ...fields })
const failure = (status: number) => new Response('{"error":{"code":"bad","message":"不行"}}', { status })

beforeEach(async () => {
  // Several tests switch to fake timers and don't switch back.
  vi.useRealTimers()
  sent.length = 0
  answers = {}
  reportLowRating.mockClear()
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const url = new URL(address)
    const call = `${init.method} ${url.pathname.replace('/api/v1', '')}`
    sent.push(call)
    // JSON bodies arrive parsed; a `FormData` is passed on as it is.
    const body = typeof init.body === 'string' ? JSON.parse(init.body) : init.body
    // Rejects as soon as the request is aborted, as the real `fetch` does. Without it, a request
    // whose answer is held back would hang after an account switch.
    const gone = new Promise((_, reject) => {
      init.signal!.addEventListener('abort', () => reject(init.signal!.reason))
    })
    // A call without an entry in `answers` throws here, so an unexpected request fails instead of
    // getting an empty reply.
    const reply = await Promise.race([answers[call]!(body, url), gone])
    if (reply instanceof Response) return reply
    return reply === undefined ? new Response(null, { status: 204 }) : Response.json(reply)
  })
  window.vostrala = {
    prefs: { get: async () => ({ accounts: [], token: null }), set: async () => {} },
    app: {
      info: async () => ({ version: '1.0.0' }),
      diagnosticEvent: () => {},
      setOnlineSession: async () => 1,
      reportLowRating,
    },
  } as unknown as typeof window.vostrala
  // The random part gives each test a token of its own, so that it doesn't continue the session of
  // the test before.
  await setToken(`token ${Math.random()}`)
  useAccount().currentUser = user() as never
})

describe('the profile shows an edit at once', () => {
  /** Holds back the answers to saves. Each call of the returned function answers the next save. */
  function holdSaves() {
    // Saves that have reached the server but have no answer yet, oldest first.
    const waiting: { fields: object; answer: (reply: unknown) => void }[] = []
    answers['PATCH /me'] = (fields) =>
      new Promise((answer) => waiting.push({ fields: fields as object, answer }))
    return async (reply: (fields: object) => unknown) => {
      // A save is sent some time after `saveProfile` is called, so this waits until one has
      // arrived.
      await vi.waitFor(() => expect(waiting).not.toHaveLength(0))
      const { fields, answer } = waiting.shift()!
      answer(reply(fields))
    }
  }
  const shown = () => useAccount().currentUser

  test('saves of a name go out one by one, and the newer name stays while the older is answered', async () => {
    const next = holdSaves()
    const saves = [api.saveProfile({ nickname: 'A' }), api.saveProfile({ nickname: 'B' })]
    // Neither save has been answered yet: the edit shows before the server knows of it.
    expect(shown()!.nickname).toBe('B')
    await vi.waitFor(() => expect(timesSent('PATCH /me')).toBe(1))
    await next(() => user({ nickname: 'A' }))
    await saves[0]
    // The answer to the first save says `A`, but `B` is still on its way and must not flicker
    // back.
    expect(shown()!.nickname).toBe('B')
    await next(() => user({ nickname: 'B（已审核）' }))
    await saves[1]
    // With no save left waiting, the server's version wins, even where it differs from what was
    // typed.
    expect(shown()!.nickname).toBe('B（已审核）')
  })

  test('a failed save takes back only its own field', async () => {
    const next = holdSaves()
    const first = expect(api.saveProfile({ nickname: 'A' })).rejects.toThrow('不行')
    const second = api.saveProfile({ avatar_url: 'x.png' })
    await next(() => failure(400))
    await first
    // The name goes back to the old one, while the picture, whose save is still waiting, stays.
    expect(shown()).toMatchObject({ nickname: '旧名', avatar_url: 'x.png' })
    await next((fields) => user(fields))
    await second
    expect(shown()).toMatchObject({ nickname: '旧名', avatar_url: 'x.png' })
  })

  test('two failed saves bring back what the server has', async () => {
    const next = holdSaves()
    // The expectations are attached at once, so that no rejection goes unhandled while the other
    // save is answered.
    const saves = ['A', 'B'].map((nickname) => expect(api.saveProfile({ nickname })).rejects.toThrow('不行'))
    for (const save of saves) {
      await next(() => failure(400))
      await save
    }
    // When `B` was entered, the profile showed `A`. Going back to that value would leave a name
    // that the server never accepted.
    expect(shown()!.nickname).toBe('旧名')
  })

  test('a save that waits its turn never reaches another account', async () => {
    holdSaves()
    const saves = [api.saveProfile({ nickname: 'A' }), api.saveProfile({ nickname: 'B' })].map((save) =>
      expect(save).rejects.toThrow('账号已切换'),
    )
    // The first save must be under way and the second still queued when the account changes; both
    // have to fail.
    await vi.waitFor(() => expect(timesSent('PATCH /me')).toBe(1))
    await setToken('another')
    useAccount().currentUser = user({ id: 8 }) as never
    await Promise.all(saves)
    // Still one request: the queued save was dropped instead of being sent with the new token.
    expect(timesSent('PATCH /me')).toBe(1)
    expect(shown()).toMatchObject({ id: 8, nickname: '旧名' })
  })

  test('nobody is signed in', async () => {
    useAccount().currentUser = null
    await expect(api.saveProfile({ nickname: 'A' })).rejects.toThrow('请先登录')
    // The second call checks that the first failure leaves nothing behind that would change the
    // result.
    await expect(api.saveProfile({ nickname: 'A' })).rejects.toThrow('请先登录')
  })
})

test("a preference changed before the server's record is here is saved on top of that record", async () => {
  const stored = { friend_request_policy: 'none', presence_visible: true, notifications_enabled: false }
  answers['GET /social/preferences'] = () => stored
  answers['PATCH /social/preferences'] = (changes) => ({ ...stored, ...(changes as object) })
  const social = socialPreferencesQuery()
  // The default that is shown until the record has loaded. The server has `none`.
  expect(social.preferences.friend_request_policy).toBe('anyone')
  await social.save({ presence_visible: false })
  // `none` must survive the save: only the changed field may differ from the stored record, and no
  // default may overwrite it.
  expect(social.preferences).toMatchObject({ ...stored, presence_visible: false })
})

test('a change refetches what it made stale; a failed one nothing', async () => {
  const query = vi.fn(async () => 1)
  const cache = queryCache()
  await cache.fetch(cache.ensure({ key: accountKey('clubs', ['a']), query, enabled: true }))
  // A view that doesn't know its club yet creates an entry for the id 0. This entry must not be fetched.
  cache.ensure({ key: accountKey('clubs', [0]), query, enabled: true })
  const change = defineMutation({
    send: async (works: boolean) => (works ? 'done' : Promise.reject(new Error('no'))),
    invalidates: ['clubs'],
    // An error in what follows is ignored, because the change itself has succeeded.
    after: () => Promise.reject(new Error('ignored')),
  })
  await expect(change(false)).rejects.toThrow('no')
  expect(query).toHaveBeenCalledTimes(1)
  await expect(change(true)).resolves.toBe('done')
  // One fetch from the setup and one from the successful change. Fetching the entry for the id 0
  // as well would make it three.
  expect(query).toHaveBeenCalledTimes(2)
})

test('a change ends as a failed one when another user signs in while it waits for what follows', async () => {
  // Unlike an ordinary error in `after`, a change of account does fail the call, so that the
  // caller doesn't go on for the wrong user.
  const after = () => setToken('another')
  const change = defineMutation({ send: async () => 'done', invalidates: [], after })
  await expect(change()).rejects.toMatchObject({ name: 'AbortError' })
})

describe('a change whose answer got lost', () => {
  const lost = () => new ApiError(504)

  /** Runs a change that the server completes `after` this many milliseconds, and reads a list that shows the change. */
  async function change(after: number, error: () => Error = lost) {
    vi.useFakeTimers()
    // With `Infinity` this moment never comes, so the change is never done.
    const doneAt = Date.now() + after
    const isDone = () => Date.now() >= doneAt
    const cache = queryCache()
    const key = accountKey('clubs', ['list'])
    // The list's content is simply whether the change was done when it was last fetched, so
    // `shown` reveals a later refetch.
    await cache.fetch(cache.ensure({ key, query: async () => isDone(), enabled: true }))
    const send = vi.fn(() => Promise.reject(error()))
    const effect = vi.fn(async () => (isDone() ? { answer: 'done' } : null))
    // Turns a rejection into a value before the clock moves, so that it can't go unhandled.
    const outcome = defineMutation({ send, invalidates: ['clubs'], effect })().catch((e: Error) => e)
    await vi.advanceTimersByTimeAsync(10_000)
    return { outcome: await outcome, sent: send.mock.calls.length, shown: cache.getQueryData(key) }
  }

  // After 2 s the effect is still found and the call succeeds. After 5 s the call has already
  // failed with the lost answer, but the list is refetched late enough to show the change. In no
  // case is it sent twice.
  test.each([
    ['done at once', 0, 'done', true],
    ['done a little later', 2000, 'done', true],
    ['done when nobody believes in it any more', 5000, lost(), true],
    ['never done', Infinity, lost(), false],
  ])('is looked for before anybody sends it again: %s', async (_case, after, outcome, shown) => {
    expect(await change(after)).toEqual({ outcome, sent: 1, shown })
  })

  test('is found when the server has done it after all and refuses the next try', async () => {
    vi.useFakeTimers()
    let done = false
    const refused = new ApiError(409)
    // The first call is lost with a 504; later ones are refused with a 409.
    const send = vi.fn(async () => Promise.reject(refused)).mockRejectedValueOnce(lost())
    const change = defineMutation({
      send,
      invalidates: [],
      effect: async () => (done ? { answer: 'done' } : null),
    })
    const first = expect(change()).rejects.toEqual(lost())
    await vi.advanceTimersByTimeAsync(10_000)
    await first
    // The effect still can't be found, so the refusal is passed on as it is.
    await expect(change()).rejects.toBe(refused)
    send.mockImplementationOnce(async () => {
      // Set during the sending, so a check made beforehand finds nothing. Only a check after the
      // refusal can turn it into a success.
      done = true
      throw refused
    })
    expect(await change()).toBe('done')
  })

  test('is not sent again when the server has done it since', async () => {
    vi.useFakeTimers()
    let tickets = 0
    const send = vi.fn().mockRejectedValue(lost())
    const create = defineMutation({
      send,
      invalidates: [],
      effect: async () => (tickets ? { answer: tickets } : null),
    })
    const first = create().catch((error: Error) => error)
    await vi.advanceTimersByTimeAsync(10_000)
    expect(await first).toEqual(lost())
    tickets = 1
    // The second call looks for the effect before it sends. It finds the ticket and returns it, so
    // `send` stays at one call.
    expect([await create(), send.mock.calls.length]).toEqual([1, 1])
  })

  test('leaves no doubt over a repeatable one: the next refusal is believed at once', async () => {
    vi.useFakeTimers()
    const send = vi.fn().mockRejectedValue(lost())
    const change = repeatable(send)
    const first = change().catch((error: Error) => error)
    await vi.advanceTimersByTimeAsync(10_000)
    // A repeatable change is simply sent again: three tries in all before it gives up.
    expect([await first, send.mock.calls.length]).toEqual([lost(), 3])
    send.mockRejectedValue(new ApiError(400))
    await expect(change()).rejects.toMatchObject({ status: 400 })
    // Three lost tries and one refusal. A 400 is neither repeated nor doubted.
    expect(send).toHaveBeenCalledTimes(4)
  })

  // With a delay of 0 the effect would be found at once, so getting the error itself back proves
  // that nobody looked for it.
  test.each([
    ['a refusal', new ApiError(409)],
    ['a server that says when to come back', new ApiError(503, {}, '20')],
  ])('is not what %s means', async (_case, error) => {
    expect((await change(0, () => error)).outcome).toBe(error)
  })
})

test('a login that arrives after the user has left the QR code is not applied', async () => {
  answers['POST /auth/qr/t/poll'] = () => ({ status: 'done', login: { token: 'new', me: { user: user() } } })
  // The callback tells whether the user is still waiting for the login. With `false`, the reply
  // comes back without an `outcome`.
  expect(await api.pollDesktopQrLogin('t', 's', () => false)).not.toHaveProperty('outcome')
  expect(useAccount().currentUser).not.toBeNull()
  expect(await api.pollDesktopQrLogin('t', 's')).toEqual({ status: 'done', outcome: { isNew: false } })
})

test("the verification dialog's own calls never wait for the dialog; those of the settings do", async () => {
  answers['POST /me/mfa/totp/start'] = () =>
    Response.json({ error: { code: 'sudo_required' } }, { status: 403 })
  // The dialog's own call gets the refusal directly. If it waited for the dialog, it would wait
  // for itself.
  await expect(verificationApi.startMFA()).rejects.toMatchObject({ code: 'sudo_required' })
  const cancelled = expect(api.startTotpBinding()).rejects.toThrow('已取消身份验证')
  await vi.waitFor(() => expect(verificationOpen.value).toBe(true))
  // Closes the dialog without a verification, which rejects the call that was waiting for it.
  settleVerification(false)
  await cancelled
})

// Each row has the call, the function that makes it, a reply with gaps, and the result. Missing
// fields are filled in too, such as `outgoing` or a `maxPerRoom` of 4.
test.each<[string, () => Promise<unknown>, object, unknown]>([
  [
    'GET /events',
    api.listEvents,
    { items: null, my_registrations: null },
    { items: [], registered: [], mine: [] },
  ],
  ['GET /clubs', api.listAllClubs, { items: null, total: 0 }, []],
  ['GET /announcements', api.listAnnouncements, { items: null }, []],
  ['GET /friends/requests', api.listFriendRequests, { incoming: null }, { incoming: [], outgoing: [] }],
  ['GET /rooms/match', () => api.matchRooms({}), { items: [{ tags: null }] }, [{ tags: [] }]],
  ['GET /game-tags', () => api.getGameTags('mc'), { items: null }, { items: [], maxPerRoom: 4 }],
])('lists that %s leaves out or sends as null are empty', async (call, ask, reply, result) => {
  answers[call] = () => reply
  expect(await ask()).toEqual(result)
})

// A membership changes the user's own record, so it is loaded again; a ticket doesn't touch it.
test.each([
  ['membership', 1],
  ['ticket', 0],
])('a code for a %s reloads the user %i times', async (kind, times) => {
  await setClientOnlineId('online')
  answers['POST /redeem'] = () => ({ kind })
  answers['GET /me'] = () => ({ user: user() })
  await api.redeemCode({ code: 'ABC' })
  expect(timesSent('GET /me')).toBe(times)
})

test('a network report that settles growth refetches it', async () => {
  answers['GET /me/growth'] = () => ({})
  await fetchResource('growth', [])
  // Only the third reply says that growth was settled. With the fetch above, that makes two.
  // `undefined` arrives as an empty 204.
  for (const reply of [{}, undefined, { growth: { settled: true } }]) {
    answers['POST /rooms/3/net/report'] = () => reply
    await api.reportRoomNet(3, {} as never)
  }
  expect(timesSent('GET /me/growth')).toBe(2)
})

describe('a picture', () => {
  const upload = () => api.uploadMessageImage(5, new File(['x'], 'x.png'), 'request-1')

  test('is asked after until the server is done with it, also when an answer gets lost', async () => {
    vi.useFakeTimers()
    const replies = [new Response('', { status: 504 }), { status: 'processing' }, { status: 'ready' }]
    answers['POST /conversations/5/images'] = (form) => {
      // Checked for every request: the repeats carry the same id, so they ask after one upload
      // instead of starting new ones.
      expect((form as FormData).get('upload_request_id')).toBe('request-1')
      return replies.shift()
    }
    const done = upload()
    await vi.advanceTimersByTimeAsync(1000)
    expect(await done).toEqual({ status: 'ready' })
    expect(timesSent('POST /conversations/5/images')).toBe(3)
  })

  // The first case runs past the time limit for an upload; the second needs only long enough for
  // the switch to be noticed.
  test.each([
    ['the server never gets done', 91_000, () => {}, '图片上传超时，请重试'],
    ['another account signs in', 600, () => void setToken('another'), '账号已切换'],
  ])('is given up when %s', async (_case, time, meanwhile, message) => {
    vi.useFakeTimers()
    answers['POST /conversations/5/images'] = () => ({ id: 1, status: 'processing' })
    const done = expect(upload()).rejects.toThrow(message)
    // Lets the upload get under way before the account changes.
    await vi.advanceTimersByTimeAsync(100)
    meanwhile()
    await vi.advanceTimersByTimeAsync(time)
    await done
  })
})

// The blank remark is two spaces, which must count as no comment. In the second rating, the score
// of 3 is what triggers the report.
test('a bad stay starts diagnostics, a good one with a blank remark does not', async () => {
  answers['POST /rooms/3/rate'] = (body) => ({ id: 1, room_id: 3, ...(body as object) })
  await api.rateRoom({ roomId: 3, score: 5, network_score: 5, comment: '  ' })
  expect(reportLowRating).not.toHaveBeenCalled()
  await api.rateRoom({ roomId: 3, score: 3, network_score: 4 })
  expect(reportLowRating).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ ratingId: 1, roomId: 3, networkScore: 4, hasComment: false }),
  )
})

test('a new room is sent without what the form left open', async () => {
  const bodies: unknown[] = []
  answers['POST /rooms'] = (body) => (bodies.push(body), { id: 3 })
  const form = { title: '开车', game: 'mc', max_players: 4, mode: 'p2p' } as const
  const room = await api.createRoom({
    ...form,
    match_id: 9,
    password: '',
    min_points: null,
    force_relay: false,
  })
  expect(room).toMatchObject({ id: 3, members: [], stream_links: [] })
  // The body has been through JSON, so the password, points and relay fields are really absent.
  // The three ids are sent as null, and the notice and tags as empty values.
  expect(bodies[0]).toEqual({ ...form, club_id: null, event_id: null, match_id: null, notice: '', tags: [] })

  answers['POST /rooms'] = () => ({ title: 'no id' })
  await expect(api.createRoom(form)).rejects.toMatchObject({ code: 'invalid_response' })
})

// 250 clubs come as pages of 100, 100 and 50. In the second row the total promises 900, but page 2
// is empty, so reading stops after two requests.
test.each([
  ['all of them', 250, 250, 3],
  ['until a page is empty, whatever the total says', 100, 900, 2],
])('the club list is read page by page: %s', async (_case, there, total, requests) => {
  answers['GET /clubs'] = (_body, { searchParams }) => {
    const from = (Number(searchParams.get('page')) - 1) * 100
    const items = Array.from({ length: Math.max(0, Math.min(100, there - from)) }, (_, i) => ({
      id: from + i,
    }))
    return { items, total }
  }
  expect(await api.listAllClubs()).toHaveLength(there)
  expect(timesSent('GET /clubs')).toBe(requests)
})

test("the steward's inbox gives conversations like any other, and names for their members", async () => {
  const item = {
    id: 4,
    kind: 'member',
    service_member_user_id: 31,
    member_nickname: '阿明',
    member_avatar_url: '',
  }
  answers['GET /clubs/2/service-conversations'] = () => ({
    items: [{ ...item, unread: 0, conversation_summary: { unread: 3 } }],
    total: 1,
    page_size: 20,
  })
  const { conversations } = await api.listClubServiceInbox(2, '', 1)
  // The unread count comes from the summary (3), not from the item's own field (0).
  expect(conversations[0]).toMatchObject({ id: 4, kind: 'club_service', unread: 3, muted: false })
  // The member's name moves to the people directory, under the member's user id.
  expect(conversations[0]).not.toHaveProperty('member_nickname')
  expect(usePeople().get(31)?.nickname).toBe('阿明')
  await expect(api.getClubServiceInboxItem(2, 5)).rejects.toThrow('找不到管家会话')
})

test("a club's campaigns come once each, by the page size that the server chose", async () => {
  const pages = [
    [1, 2],
    [2, 3],
  ]
  answers['GET /clubs/2/campaigns'] = (_body, url) => ({
    items: pages[Number(url.searchParams.get('page')) - 1]!.map((id) => ({ campaign: { id } })),
    total: 4,
    page_size: 2,
  })
  // Campaign 2 is on both pages but is listed once. A total of 4 at 2 per page means two requests.
  expect((await api.listClubCampaigns(2)).map(({ campaign }) => campaign.id)).toEqual([1, 2, 3])

  const stop = new AbortController()
  const listing = api.listClubCampaigns(2, stop.signal)
  stop.abort()
  await expect(listing).rejects.toMatchObject({ name: 'AbortError' })
  // Two requests from the full listing and one from the aborted one, which never asks for its
  // second page.
  expect(timesSent('GET /clubs/2/campaigns')).toBe(3)
})

test.each([
  [
    'claim',
    () => api.claimCheckinRewards(2),
    ['checkin', 'campaigns', 'ticket-batches', 'ticket-status', 'ticket-ledger'],
  ],
  ['rewards/9/claim', () => api.claimContentReward(2, 9), ['checkin', 'campaigns']],
])('checkin/%s refetches what it has changed', async (path, claim, changed) => {
  const cache = queryCache()
  const asked: string[] = []
  // Two of the cache keys differ from the short names used here; the others are used as they are.
  const names = { checkin: 'club-checkin', campaigns: 'club-campaigns' } as Record<string, string>
  for (const name of ['checkin', 'campaigns', 'ticket-batches', 'ticket-status', 'ticket-ledger']) {
    const key = accountKey((names[name] ?? name) as 'clubs')
    await cache.fetch(cache.ensure({ key, query: async () => asked.push(name), enabled: true }))
  }
  // Filling the cache has logged every name once. From here on, only refetches count.
  asked.length = 0
  answers[`POST /clubs/2/checkin/${path}`] = () => ({ reward: {} })
  await claim()
  expect(asked).toEqual(changed)
})
