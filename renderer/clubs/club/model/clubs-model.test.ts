import { beforeEach, describe, expect, test, vi } from 'vitest'
import { nextTick, reactive, type Reactive } from 'vue'
import { createMemoryHistory, createRouter, type Router } from 'vue-router'
import { at, DAY, held, pass, refusal, useServedPage } from '../../../core/api/served-page.fixture'
import { featureFlags, useAccount } from '../../../core/data'
import { useWorkspace } from '../../../core/workspace'
import { beginGiftCodeRedemption } from '../../../membership'
import { expectMembership } from '../../../membership/expected-membership'
import { useClubsViewModel } from '.'

const served = useServedPage(['payments', 'club_checkins', 'club_gatherings'])
const open = vi.fn(async (_request: object) => {})
const ME = 7

let router: Router
let model: Reactive<ReturnType<typeof useClubsViewModel>>

const club = (id: number) => ({ id, name: `${id}号俱乐部` })
const serveClubs = (...ids: number[]) => {
  served.answers['GET /clubs'] = () => ({ items: ids.map(club), total: ids.length })
}
const member = (club_id: number, part = {}) => ({
  club_id,
  access_until: at(DAY),
  subscribed: true,
  banned_at: null,
  ...part,
})

beforeEach(() => {
  localStorage.clear()
  Object.assign(window.vostrala, { social: { open } })
  featureFlags.ticket_usage = false
  const component = { render: () => null }
  const routes = [
    { path: '/', component },
    { path: '/clubs', name: 'clubs', component },
  ]
  router = createRouter({ history: createMemoryHistory(), routes })
  serveClubs(1, 2, 3)
  for (const id of [1, 2, 3]) {
    served.answers[`GET /clubs/${id}`] = () => ({ club: club(id) })
    served.answers[`GET /clubs/${id}/pricing`] = () => ({ membership: { price_cents: 1800 } })
    served.answers[`GET /clubs/${id}/gatherings`] = () => ({ items: [] })
  }
})

async function visit(path = '/clubs?club=1') {
  await router.push(path)
  const View = { setup: () => ((model = reactive(useClubsViewModel())), () => null) }
  await served.show(View, {}, [router])
}

test.each([
  ['the one asked for, listed or not', '?club=9', [1, 2], 2, 9],
  ['no club of that name', '?club=abc', [1, 2], 2, 2],
  ['no club below 1', '?club=-2', [1, 2], 0, 2],
  ['no id that is out of range', '?club=99999999999999999999', [1, 2], 0, 2],
  ['the only one, whatever is remembered', '', [3], 2, 3],
  ['the first of the user’s own when the remembered one is gone', '', [1, 2], 8, 2],
  ['none', '', [], 8, 0],
])('shown is %s', async (_case, query, listed, remembered, shown) => {
  serveClubs(...listed)
  served.hold(member(2))
  useWorkspace().selectedClub = remembered
  await visit(`/clubs${query}`)
  expect(model.clubId).toBe(shown)
  expect(model.showClubRail).toBe(listed.length > 1)
  expect(useWorkspace().selectedClub).toBe(shown || remembered)
  await router.push('/')
  expect(model.clubId).toBe(shown)
})

describe('a membership bought for a room', () => {
  test('opens the room’s form once the account shows it', async () => {
    await visit()
    model.renewMembershipForRoom()
    expect(model.buyingClub?.id).toBe(1)
    served.tell(member(1))
    await model.membershipPaid()
    expect([model.buyingClub, model.creatingClub?.id]).toEqual([null, 1])
  })

  test.each([
    ['doesn’t show in the account', () => served.tell(), '会员权益尚未同步，请刷新后重试原操作'],
    ['can’t be looked up', () => void (served.answers['GET /me'] = refusal('忙')), '忙'],
  ])('tells the user not to pay again when it %s', async (_case, prepare, reason) => {
    await visit()
    model.renewMembershipForRoom()
    prepare()
    await model.membershipPaid()
    expect([model.buyingClub, model.creatingClub]).toEqual([null, null])
    const told = `会员开通已成功，但未能继续原操作：${reason}。请刷新后重试，无需重复兑换或充值。`
    model.subscribeMembership()
    expect(model.unseenPurchase).toBe(told)
    served.hold(member(1))
    await pass()
    expect(model.unseenPurchase).toBe('')
  })

  test('does nothing at the club to which the user has turned meanwhile', async () => {
    await visit()
    model.renewMembershipForRoom()
    const me = held()
    served.answers['GET /me'] = me.answer
    const paid = model.membershipPaid()
    await router.push('/clubs?club=2')
    expect(model.buyingClub).toBeNull()
    await me.give({ user: { id: ME }, clubs: [{ id: 1, access_until: at(DAY), subscribed: true }] })
    await paid
    expect([model.creatingClub, model.channelError]).toEqual([null, ''])
  })
})

describe('a renewal', () => {
  test.each([
    ['lags', () => served.tell()],
    ['can’t be looked up', () => void (served.answers['GET /me'] = refusal('忙'))],
  ])('leaves its receipt to the user while the account %s', async (_case, prepare) => {
    await visit()
    model.subscribeMembership()
    prepare()
    await model.membershipPaid()
    await pass()
    expect([model.buyingClub?.id, model.unseenPurchase, model.channelError]).toEqual([1, '', ''])
  })

  test('by day tickets ends in a receipt too', async () => {
    featureFlags.ticket_usage = true
    await visit()
    model.subscribeMembership()
    expect(model.ticketClub?.id).toBe(1)
    await model.ticketsRedeemed({ accessUntil: at(DAY), days: 1 })
    expect([model.ticketClub, model.ticketReceipt]).toMatchObject([null, { club: { id: 1 }, days: 1 }])
  })

  test('is offered again only to who has heard that the last one is on its way', async () => {
    await visit()
    expectMembership({ clubId: 1, userId: ME })
    model.subscribeMembership()
    expect([model.awaitedMembership?.goal, model.buyingClub]).toEqual(['subscribe', null])
    model.offerMembership()
    expect([model.awaitedMembership, model.buyingClub?.id]).toEqual([null, 1])
  })
})

test('a membership that arrives another way ends its offer, and opens what it was wanted for', async () => {
  await visit()
  model.renewMembershipForRoom()
  served.hold(member(1))
  await nextTick()
  expect([model.buyingClub, model.creatingClub?.id]).toEqual([null, 1])
})

test('without any way to buy, a check-in says so, and a subscription leads to the dialog that does', async () => {
  featureFlags.payments = false
  await visit()
  model.openCheckin()
  expect([model.channelError, model.buyingClub]).toEqual(['当前俱乐部会员未生效，会员开通暂不可用', null])
  model.subscribeMembership()
  expect(model.buyingClub?.id).toBe(1)
})

test('a gift code that was brought along opens at its club, may go to another, and not to one that bans', async () => {
  served.hold(member(3, { banned_at: at(0) }))
  await visit()
  await beginGiftCodeRedemption(router, { clubId: 2, code: 'GIFT' })
  await pass()
  expect([model.buyingClub?.id, model.initialRedeemCode]).toEqual([2, 'GIFT'])

  model.changeGiftCodeClub()
  expect([model.buyingClub, model.choosingGiftCode]).toEqual([null, 'GIFT'])
  model.cancelGiftCodeClubChange()
  expect([model.buyingClub?.id, model.choosingGiftCode]).toEqual([2, undefined])

  model.changeGiftCodeClub()
  await model.useGiftCodeAtClub({ clubId: 3, code: 'GIFT' })
  await pass()
  expect([model.buyingClub, model.choosingGiftCode, model.giftCodeNavigating]).toEqual([
    null,
    undefined,
    false,
  ])
  expect(model.channelError).toBe('当前账号无法在此俱乐部兑换会员，请选择其他俱乐部')
})

test('a gift code for a club that can’t be opened goes, and the page tells only why the club doesn’t open', async () => {
  served.answers['GET /clubs/3'] = refusal('已解散')
  served.hold(member(3, { banned_at: at(0) }))
  await visit()
  await beginGiftCodeRedemption(router, { clubId: 3, code: 'GIFT' })
  await pass(60_000)
  expect([model.detailQuery.errorText, model.channelError]).toEqual(['已解散', ''])
  served.answers['GET /clubs/3'] = () => ({ club: club(3) })
  served.hold(member(3))
  await model.detailQuery.refetch()
  expect([model.selected?.id, model.buyingClub]).toEqual([3, null])
})

describe('the steward’s conversation', () => {
  const answer = { id: 5, conversation_summary: { club_id: 1, service_member_user_id: ME, last_seq: 0 } }

  test('opens with the user’s wish for a gathering', async () => {
    served.answers['POST /conversations/club-service/1'] = () => answer
    served.answers['POST /conversations/5/messages'] = () => ({ id: 1, seq: 1 })
    await visit()
    await model.startGathering()
    await pass()
    expect(open.mock.calls).toMatchObject([[{ conversationId: 5, focusComposer: true }]])
    expect(served.sent('POST /conversations/5/messages')).toMatchObject([{ body: '我想发起一局' }])
  })

  test.each([
    ['another club', () => router.push('/clubs?club=2')],
    ['another account', () => void (useAccount().currentUser = { id: 8 } as never)],
  ])('doesn’t open over %s, whose own can be opened at once', async (_case, leave) => {
    const late = held()
    served.answers['POST /conversations/club-service/1'] = late.answer
    await visit()
    void model.contactStewards()
    await nextTick()
    expect(model.openingService).toBe(true)
    await leave()
    expect(model.openingService).toBe(false)
    await late.give(answer)
    expect([open.mock.calls, model.channelError]).toEqual([[], ''])
  })
})

test('a refresh that the user asked for tells why it failed, and the list stays', async () => {
  served.answers['GET /clubs/1/gatherings'] = () => ({ items: [{ id: 1, starts_at: at(DAY) }] })
  await visit()
  served.answers['GET /clubs/1/gatherings'] = refusal('忙')
  await model.refreshGatherings()
  expect([model.channelError, model.refreshingGatherings]).toEqual(['忙', false])
  expect(model.clubGatherings).toHaveLength(1)
  served.answers['GET /clubs/1/gatherings'] = () => ({ items: [] })
  await pass(30_000)
  expect(model.channelError).toBe('')
})

test('a sign-up that was told as failed isn’t any more once the list shows it', async () => {
  let joined_by_me = false
  served.answers['GET /clubs/1/gatherings'] = () => ({ items: [{ id: 1, starts_at: at(DAY), joined_by_me }] })
  served.answers['POST /clubs/1/gatherings/1/join'] = refusal('忙')
  await visit()
  await model.joinGathering(1)
  expect(model.channelError).toBe('忙')
  joined_by_me = true
  await model.gatheringsQuery.refetch()
  expect(model.channelError).toBe('')
})

test('who comes too late for a gathering hears so, and sees that it is full', async () => {
  let joined = 1
  served.answers['GET /clubs/1/gatherings'] = () => ({ items: [{ id: 1, starts_at: at(DAY), joined }] })
  await visit()
  joined = 2
  served.answers['POST /clubs/1/gatherings/1/join'] = refusal('这局已经满员')
  await model.joinGathering(1)
  await pass()
  expect([model.channelError, model.clubGatherings[0]?.joined]).toEqual(['这局已经满员', 2])
})

test('whoever signs up sees it before a slow list comes, and is counted once', async () => {
  const items = (joined: number, joined_by_me: boolean) => ({
    items: [
      { id: 1, starts_at: at(DAY), joined, joined_by_me },
      { id: 2, starts_at: at(DAY), joined: 0, joined_by_me: false },
    ],
  })
  served.answers['GET /clubs/1/gatherings'] = () => items(2, false)
  served.answers['POST /clubs/1/gatherings/1/join'] = () => ({})
  await visit()
  const slow = held()
  served.answers['GET /clubs/1/gatherings'] = slow.answer
  void model.joinGathering(1)
  await pass(3000)
  const shown = { joined: 3, joined_by_me: true }
  expect([model.gatheringAction, ...model.clubGatherings]).toMatchObject([0, shown, { id: 2 }])
  await slow.give(items(3, true))
  expect(model.clubGatherings[0]).toMatchObject(shown)
})

test('a gathering leaves the list at its start, without being asked for again', async () => {
  const items = [
    { id: 1, starts_at: at(-1) },
    { id: 2, starts_at: at(20_000) },
    { id: 3, starts_at: at(DAY) },
  ]
  served.answers['GET /clubs/1/gatherings'] = () => ({ items })
  await visit()
  const ids = () => model.clubGatherings.map(({ id }) => id)
  expect(ids()).toEqual([2, 3])
  await pass(20_000)
  expect(ids()).toEqual([3])
  expect(served.sent('GET /clubs/1/gatherings')).toHaveLength(1)
})
