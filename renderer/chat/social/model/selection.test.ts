import type { ClubMembership } from '@vostrala/api/records/session'
import type { Friend } from '@vostrala/api/records/social'
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { Ref } from 'vue'
import type { SocialNavigation } from '../../../../bridge'
import { socketReady, socketRequest } from '../../../core/socket'
import { useWorkspace } from '../../../core/workspace'
import { clearActiveRoom, setActiveRoom } from '../../../seat'
import { useChat } from '../../store'
import { clubRow, held, ME, openSocial, refusal, row, serviceRow, settle, signIn } from '../social.fixture'

vi.mock('../../../core/socket', async (original) => ({
  ...(await original<object>()),
  socketReady: (await import('vue')).ref(false),
  socketRequest: vi.fn(async () => ({})),
}))
const connected = socketReady as Ref<boolean>
afterEach(() => {
  connected.value = false
  vi.mocked(socketRequest).mockClear()
})

const member = (club_id: number, fields?: Partial<ClubMembership>) =>
  ({ club_id, subscribed: true, banned_at: null, ...fields }) as ClubMembership
const roomRow = (id: number, roomId: number) => row(id, { kind: 'room', room_id: roomId })
const rooms = {
  'GET /rooms/9': { id: 9, title: '开荒', members: [] },
  'POST /conversations/room/9': roomRow(90, 9),
  'GET /rooms/8': { id: 8, title: '修路', members: [] },
  'POST /conversations/room/8': roomRow(80, 8),
}
const listing = (...items: object[]) => ({ ...rooms, 'GET /conversations': { items } })

async function enter(id: number) {
  setActiveRoom({ id, title: '房' })
  await settle()
}
async function leave() {
  clearActiveRoom()
  await settle()
}

describe('the first load', () => {
  test.each([
    ['the channel of the last club', [row(1), clubRow(2, 5), clubRow(3, 6)], 6, [], 3, 'chat'],
    ['any channel for a stranger to that club', [row(1), clubRow(2, 5)], 6, [], 2, 'chat'],
    ['the channel of a member, which it opens', [row(1), clubRow(2, 5)], 6, [member(6)], 60, 'chat'],
    ['the first row that is no room', [roomRow(1, 9), serviceRow(2, ME)], 0, [], 2, 'club_service'],
    ['nothing', [], 0, [], undefined, 'chat'],
  ])('selects %s', async (_case, rows, selectedClub, myClubs, id, channel) => {
    const { account } = await signIn({ ...listing(...rows), 'POST /conversations/club/6': clubRow(60, 6) })
    account.myClubs = myClubs
    useWorkspace().selectedClub = selectedClub
    const { model } = await openSocial()
    expect([model.current?.id, model.channel, model.loading]).toEqual([id, channel, false])
  })

  test('keeps what the user chose meanwhile, and its end opens no club', async () => {
    const list = held()
    const { machine, sent } = await signIn({ 'GET /conversations': list.answer })
    machine.chatCache.get.mockResolvedValue({ cursor: 'c', conversations: [row(1), clubRow(2, 5)] })
    useWorkspace().selectedClub = 5
    const { model, router } = await openSocial()
    await router.push('/clubs')
    model.selectConversation(model.filteredConversations[0]!)
    await list.release({ items: [] })
    expect([model.loading, model.current?.id]).toEqual([false, 1])
    expect(sent('POST /conversations/club/5')).toEqual([])
  })

  test('says why it failed, and can be tried again', async () => {
    const { server } = await signIn({ 'GET /conversations': refusal('维护中') })
    const { model, listed } = await openSocial()
    expect(model.error).toBe('维护中')
    Object.assign(server, listing(row(1)))
    await model.retryLoad()
    expect([model.error, listed()]).toEqual(['', [1]])
  })

  test('says nothing of its failure once the list has come another way', async () => {
    const slow = held()
    const { server } = await signIn({ 'GET /conversations': slow.answer })
    const { model, listed } = await openSocial()
    Object.assign(server, listing(row(1)))
    await useChat().resync()
    await slow.release(refusal('维护中')())
    expect([model.loading, model.error, listed()]).toEqual([false, '', [1]])
  })
})

describe('following the room', () => {
  test('opens the drawer on it, and puts everything back after the last of several rooms', async () => {
    await signIn(listing(row(1), row(2)))
    const { model, listed } = await openSocial()
    model.selectConversation(row(2))
    model.collapseSocial()
    await enter(9)
    expect([model.expanded, model.current?.id, model.currentRoomActive]).toEqual([true, 90, true])
    await enter(8)
    expect(listed()).toEqual([80, 1, 2])
    await leave()
    expect([model.expanded, model.current?.id, listed()]).toEqual([false, 2, [1, 2]])
  })

  test('leaves the user in another conversation when the room ends', async () => {
    await signIn(listing(row(1), row(2)))
    const { model } = await openSocial()
    model.collapseSocial()
    await enter(9)
    model.selectConversation(row(2))
    await leave()
    expect([model.expanded, model.current?.id]).toEqual([true, 2])
  })

  test('holds its place in the list while its conversation fails, and offers another try', async () => {
    const { server } = await signIn({ ...listing(), 'POST /conversations/room/9': refusal('稍后再试') })
    const { model, noticed } = await openSocial()
    await enter(9)
    expect([model.roomConversationPending, noticed()]).toEqual([true, '稍后再试'])
    Object.assign(server, rooms)
    model.notice.runAction(model.notice.current.value!.id)
    await settle()
    expect([model.roomConversationPending, model.current?.id]).toEqual([false, 90])
  })
})

describe('the club picked on the clubs page', () => {
  async function pick(answer: object) {
    const signedIn = await signIn({ ...listing(row(1)), 'POST /conversations/club/5': answer })
    const social = await openSocial()
    await social.router.push('/clubs')
    useWorkspace().selectedClub = 5
    await settle()
    return { ...signedIn, ...social }
  }

  test('is dropped when the user has moved on', async () => {
    const channel = held()
    const { model, listed } = await pick(channel.answer)
    model.selectSection('friends')
    await channel.release(clubRow(50, 5))
    expect([model.section, listed()]).toEqual(['friends', [1]])
  })

  test('keeps the settings that the answer leaves out', async () => {
    const settings = { muted: true, pinned: true, unread: 2 }
    await signIn({
      ...listing(clubRow(50, 5, settings), row(1)),
      'POST /conversations/club/5': { id: 50, kind: 'club', club_id: 5, last_seq: 5 },
    })
    const { model, router } = await openSocial()
    await router.push('/clubs')
    useWorkspace().selectedClub = 5
    await settle()
    expect(model.current).toMatchObject({ id: 50, last_read_seq: 3, ...settings })
  })

  test.each([
    [[member(5)], false],
    [[member(5, { subscribed: false })], true],
    [[member(5, { banned_at: '2026-01-01' })], true],
  ])('with the membership %j hides the composer: %s', async (myClubs, hidden) => {
    const { model, account } = await pick(clubRow(50, 5))
    account.myClubs = myClubs
    expect([model.current?.id, model.composerHidden]).toEqual([50, hidden])
  })

  test('is a quiet preview for a stranger, announced before its history and withdrawn with the layer', async () => {
    const { model } = await pick(clubRow(50, 5, { temporary: true, unread: 4 }))
    expect(model.current).toMatchObject({ id: 50, muted: true, unread: 0, last_read_seq: 5 })
    expect([model.composerHidden, model.visibleUnread]).toEqual([true, 0])
    connected.value = true
    await settle()
    model.collapseSocial()
    await settle()
    const { calls } = vi.mocked(socketRequest).mock
    expect([calls[0], calls[1], calls.at(-1)]).toMatchObject([
      ['ctl.club.preview', { conversation_id: 50 }],
      ['act.conv.history', { conversation_id: 50 }],
      ['ctl.club.preview', { conversation_id: 0 }],
    ])
  })
})

test('a club that the user joins leaves its preview, and comes into the list unasked', async () => {
  const { server, account } = await signIn({
    ...listing(row(1)),
    'POST /conversations/club/5': clubRow(50, 5, { temporary: true }),
    'POST /conversations/club/6': clubRow(60, 6),
  })
  const { model, router, listed } = await openSocial()
  await router.push('/clubs')
  useWorkspace().selectedClub = 5
  await settle()
  expect([model.current?.id, model.composerHidden]).toEqual([50, true])

  server['POST /conversations/club/5'] = clubRow(50, 5)
  account.myClubs = [member(5), member(6)]
  await settle()
  expect([model.current?.id, model.composerHidden, listed().toSorted()]).toEqual([50, false, [1, 50, 60]])
})

describe('while the user writes to somebody', () => {
  async function write(answers: Parameters<typeof signIn>[0] = {}) {
    const signedIn = await signIn({ ...listing(row(1), row(2)), ...answers })
    const social = await openSocial()
    social.model.selectConversation(row(1))
    const layer = document.body.appendChild(document.createElement('aside'))
    onTestFinished(() => layer.remove())
    const box = layer.appendChild(document.createElement('textarea'))
    social.model.socialPanel = layer
    box.value = '今晚'
    box.focus()
    await expect.poll(() => social.model.isEngaged).toBe(true)
    return { ...signedIn, ...social, box }
  }
  type Scene = Awaited<ReturnType<typeof write>>

  test.each<[string, (scene: Scene) => unknown, number | undefined]>([
    ['a room that opens', () => enter(9), 90],
    ['a room that has ended again', () => enter(9).then(leave), 1],
    ['a first chat that is slow to open', ({ model }) => model.startChat({ user_id: 103 } as Friend), 3],
    [
      'a late answer to a button of the page',
      ({ machine }) => machine.social.open({ conversationId: 2, focusComposer: true }),
      2,
    ],
    ['its removal on another device', ({ model }) => model.chat.applyLeft(1), undefined],
  ])('%s waits for the end of the message', async (_what, happen, next) => {
    const { model, box, ...scene } = await write({ 'POST /conversations/direct': row(3) })
    await happen({ ...scene, model, box })
    await settle()
    expect(model.current?.id).toBe(1)
    box.blur()
    await expect.poll(() => model.isEngaged).toBe(false)
    await settle()
    expect([model.current?.id, model.focusRequest]).toEqual([next, null])
  })

  test('the conversation of a room that was left stays for as long as it holds their words', async () => {
    const { model, box, listed } = await write()
    await enter(9)
    model.openRoomChannel()
    useWorkspace().chatDrafts[90] = '等我'
    await leave()
    expect([model.current?.id, model.readonlyReason]).toEqual([90, '你已离开这间房'])
    box.blur()
    await expect.poll(() => model.current?.id).toBe(1)
    expect(listed()).toContain(90)
    model.selectConversation(model.filteredConversations.find(({ id }) => id === 90)!)
    expect(model.current?.id).toBe(90)
    useWorkspace().chatDrafts[90] = ''
    model.selectConversation(row(1))
    await settle()
    expect(listed()).toEqual([1, 2])
  })

  test("a press on the next room's button leads there from the words left in the last one", async () => {
    const { model } = await write()
    await enter(9)
    model.openRoomChannel()
    useWorkspace().chatDrafts[90] = '等我'
    await leave()
    await enter(8)
    expect(model.current?.id).toBe(90)
    model.openRoomChannel()
    expect(model.current?.id).toBe(80)
  })

  test('a press on the card of another message leads there at once', async () => {
    const { model, machine } = await write()
    await machine.social.open({ view: 'messages', conversationId: 2 })
    expect(model.current?.id).toBe(2)
  })
})

describe('navigation requests', () => {
  test.each<[SocialNavigation, object]>([
    [{}, { expanded: true, section: 'messages', id: 1 }],
    [{ view: 'friends' }, { expanded: true, section: 'friends' }],
    [
      { conversationId: 2, conversationKind: 'club_service' },
      { expanded: true, channel: 'club_service', id: 2 },
    ],
    [{ conversationId: 1, conversationKind: 'club_service' }, { expanded: false }],
    [{ conversationId: 3 }, { expanded: true, channel: 'chat', id: undefined }],
    [{ roomId: 8 }, { expanded: false }],
    [{ roomId: 9 }, { expanded: true, channel: 'room', id: 90 }],
    [{ conversationId: 90 }, { expanded: true, channel: 'room', id: 90 }],
    [
      { view: 'friends', accountEpoch: -1 },
      { expanded: false, section: 'messages' },
    ],
  ])('%j', async (request, expected) => {
    const { machine } = await signIn(listing(row(1), serviceRow(2, ME), roomRow(3, 8)))
    const { model } = await openSocial()
    await enter(9)
    model.selectConversation(row(1))
    model.collapseSocial()
    await machine.social.open(request)
    const { expanded, section, channel, current } = model
    expect({ expanded, section, channel, id: current?.id }).toMatchObject(expected)
  })

  test('the composer is focused once the conversation that was asked for is there', async () => {
    const { machine } = await signIn(listing(row(1)))
    const { model } = await openSocial()
    const focusComposer = vi.fn(() => model.current?.id)
    model.chatPanel = { focusComposer }
    await machine.social.open({ conversationId: 4, focusComposer: true })
    await settle()
    model.chat.putConversation(row(4))
    await expect.poll(() => focusComposer.mock.results).toEqual([{ type: 'return', value: 4 }])
  })

  test('the composer is focused only after the modal dialog that asked for it has closed', async () => {
    const { machine } = await signIn(listing(row(1)))
    const { model } = await openSocial()
    const card = document.createElement('dialog')
    card.showModal()
    // The test environment doesn't support `:modal`.
    vi.spyOn(document, 'querySelector').mockReturnValueOnce(card)
    const focusComposer = vi.fn(() => card.open)
    model.chatPanel = { focusComposer }
    await machine.social.open({ conversationId: 1, focusComposer: true })
    await settle()
    await new Promise(requestAnimationFrame)
    await settle()
    card.close()
    await expect.poll(() => focusComposer.mock.results).toEqual([{ type: 'return', value: false }])
  })
})

test('only the conversation that can be seen goes without notices', async () => {
  const { machine } = await signIn(listing(row(1)))
  const { model, wrapper } = await openSocial()
  model.selectSection('friends')
  model.selectSection('messages')
  model.collapseSocial()
  model.expandSocial()
  wrapper.unmount()
  expect(machine.notifications.view.mock.calls.flat()).toEqual([null, 1, null, 1, null, 1, null])
})
