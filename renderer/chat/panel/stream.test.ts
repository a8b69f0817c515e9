import { describe, expect, test, vi } from 'vitest'
import { computed, ref } from 'vue'
import { api } from '../../core/api'
import { resetAccountData } from '../../core/data'
import { NoAnswerError } from '../../core/request'
import { teachingScopeKey } from '../../teaching'
import { teachingModelSchemas } from '../../teaching/schemas'
import { useChat } from '../store'
import { bodyOf, previewOf } from './message-texts'
import {
  button,
  focusWindow,
  machine,
  ME,
  message,
  pass,
  press,
  receive,
  showPanel,
  text,
} from './panel.fixture'

const failure = (status: number, words = '') => Object.assign(new Error(words), { status })
const service = { kind: 'club_service', club_id: 8, club_name: '萤火', service_member_user_id: ME } as const

test('a screen reader hears what others write from now on, and no older page', async () => {
  const panel = await showPanel({ items: [message(3)] })
  useChat().merge(5, [message(2)])
  await receive(message(4))
  await receive(message(5, { sender_user_id: ME }))
  const rows = panel.get('[role=log]').findAll('[data-key]')
  expect(rows).toHaveLength(4)
  const heard = rows.filter((row) => row.attributes('aria-live') !== 'off')
  expect(heard.map((row) => row.get('.content').text())).toEqual(['第4句'])
})

test("a message under another one's client id leaves nothing behind", async () => {
  const own = { sender_user_id: ME, client_msg_id: 'a' }
  const panel = await showPanel({ items: [message(3, own)] })
  await receive(message(4, { client_msg_id: 'a' }))
  useChat().merge(5, [message(1), message(2)])
  await receive(message(5))
  await panel.setProps({ conversationId: 6 })
  expect(panel.findAll('[data-key]')).toEqual([])
})

test('a message that stands open overnight gets its date', async () => {
  const time = (await showPanel({ items: [message(1)] })).get('time')
  expect(time.text()).toMatch(/^\d\d:\d\d$/)
  vi.setSystemTime(Date.now() + 86_400_000)
  await pass(60_000)
  expect(time.text()).toMatch(/^\d{4}\/.* \d\d:\d\d$/)
})

describe('loading', () => {
  test('says that there are no messages only once it knows', async () => {
    vi.mocked(api.listMessages).mockImplementation(
      () => new Promise((resolve) => setTimeout(resolve, 500, { items: [], last_seq: 0 })),
    )
    await showPanel()
    expect(text()).not.toContain('还没有消息')
    await pass(500)
    expect(text()).toContain('还没有消息，说点什么吧')
  })

  test('raises no alarm for a passing failure, and loads when the user is back', async () => {
    vi.mocked(api.listMessages).mockRejectedValue(failure(503))
    const panel = await showPanel()
    await pass(60_000)
    expect(api.listMessages).toHaveBeenCalledTimes(4)
    expect([panel.find('[role=alert]').exists(), text().includes('还没有消息')]).toEqual([false, false])

    vi.mocked(api.listMessages).mockResolvedValue({ items: [message(1)], last_seq: 1 })
    focusWindow(false)
    await pass()
    focusWindow(true)
    await pass()
    expect(text()).toContain('第1句')
  })

  test('says after the first silence what is missing, and tries again when asked', async () => {
    const panel = await showPanel({ items: [message(1)] })
    vi.mocked(api.listMessages).mockRejectedValue(new NoAnswerError())
    for (const conversationId of [6, 5]) await panel.setProps({ conversationId })
    await pass()
    expect(text()).toContain('最新消息没有加载出来')
    await receive(message(3))

    vi.mocked(api.listMessages).mockResolvedValue({
      items: [1, 2, 3].map((seq) => message(seq)),
      last_seq: 3,
    })
    await press('重试')
    expect([button('重试'), text().includes('第2句')]).toEqual([undefined, true])
  })

  test('shows a refusal in its own conversation only, and not beside the reason for it', async () => {
    const refuseLate = () =>
      new Promise<never>((_, reject) => setTimeout(reject, 500, failure(403, '你不在这个会话里')))
    vi.mocked(api.listMessages).mockImplementationOnce(refuseLate).mockRejectedValueOnce(failure(404))
    const panel = await showPanel()
    await panel.setProps({ conversationId: 6 })
    await pass(500)
    expect(panel.get('[role=alert]').text()).toBe('加载消息失败')
    await panel.setProps({ readonlyReason: '这间房已经解散了' })
    expect(panel.find('[role=alert]').exists()).toBe(false)
    await panel.setProps({ conversationId: 5, readonlyReason: '' })
    expect(panel.find('[role=alert]').exists()).toBe(false)
  })

  test('asks nothing while folded away, nor for an account that is going', async () => {
    const panel = await showPanel({ props: { active: false } })
    expect(api.listMessages).not.toHaveBeenCalled()
    await panel.setProps({ active: true })
    resetAccountData()
    await pass(60_000)
    expect(api.listMessages).toHaveBeenCalledOnce()
  })
})

test('messages count as read only while the panel is in the foreground', async () => {
  const marks = () => vi.mocked(api.readConversation).mock.calls.map(([, seq]) => seq)
  const panel = await showPanel({ items: [message(1)], row: { last_read_seq: 0, unread: 1 } })
  await receive(message(2))
  expect(marks()).toEqual([1, 2])

  focusWindow(false)
  await receive(message(3))
  await panel.setProps({ active: false })
  focusWindow(true)
  await receive(message(4))
  expect([marks(), useChat().unreadCount()]).toEqual([[1, 2], 2])

  await panel.setProps({ active: true })
  await pass()
  expect([marks(), useChat().unreadCount()]).toEqual([[1, 2, 4], 0])
})

test('a key press draws no row again, and a new message no row but its own', async () => {
  const drawn: string[] = []
  const updated = function (this: { $options: { __name: string } }) {
    drawn.push(this.$options.__name)
  }
  const items = [message(1), message(2, { sender_user_id: ME }), message(3)]
  const panel = await showPanel({ items, global: { mixins: [{ updated }] } })
  drawn.length = 0
  await panel.get('textarea').setValue('你')
  expect(drawn).toContain('ChatComposer')
  expect(drawn.filter((name) => /^(Message|ChatPanel)/.test(name))).toEqual([])
  await receive(message(4))
  expect(drawn.filter((name) => name?.startsWith('Message'))).toEqual(['MessageStream'])
})

describe('a message', () => {
  test.each([
    [{ body: '<@0> 和 <@2>' }, '@全体 和 @阿橘'],
    [{ kind: 'image', revoked_at: 'then' }, '消息已撤回'],
    [{ kind: 'poll' }, '[暂不支持该消息类型，请更新至最新版本查看]'],
    [{ kind: 'system', payload: { event: 'join', user_id: 3 } }, 'Bo 上车了'],
    [{ kind: 'checkin' }, '签到'],
    [{ kind: 'sticker', payload: { pack: 'gone', id: 1 } }, '[表情]'],
    [{ kind: 'invite', payload: {} }, '[房间邀请]'],
    [{ body: '**粗** <b>' }, '**粗** <b>'],
  ])('%j reads "%s"', async (part, words) => {
    const panel = await showPanel({ items: [message(1, part)] })
    expect([bodyOf(message(1, part)), panel.get('.bubble, .system').text()]).toEqual([words, words])
  })

  test.each([
    [3, '掷出了 3 点', ['18,18', '10,10', '26,26']],
    [6, '掷出了 6 点', ['10,10', '26,26', '26,10', '10,26', '10,18', '26,18']],
    [7, '骰子结果不可用', []],
  ])('with a die of %i', async (value, words, pips) => {
    const bubble = (await showPanel({ items: [message(1, { kind: 'dice', payload: { value } })] })).get(
      '.bubble',
    )
    const drawn = bubble.findAll('circle').map((pip) => `${pip.attributes('cx')},${pip.attributes('cy')}`)
    expect([bubble.text(), drawn]).toEqual([words, pips])
  })

  test('with a boarding code gets a card, and stays out of recordings', async () => {
    const body = '来 [[vsl:abcd:pw]]'
    const panel = await showPanel({ items: [message(1, { body }), message(2, { body, revoked_at: 'then' })] })
    expect(panel.findAll('.invite-message').map((card) => card.text())).toEqual([
      expect.stringContaining('房间 ABCD'),
    ])
    expect(panel.get('.vsl-secret').text()).toBe(body)
  })

  test.each([
    ['a prize', { kind: 'lucky_bag_fulfillment' }, { kind: 'room' }, '萤火管家', true, false],
    ['a member’s check-in', { kind: 'checkin' }, {}, '阿橘', false, false],
    ['the steward in its conversation', { sender_is_steward: true }, {}, '萤火管家', true, false],
    ['the steward through a member', { sender_is_steward: true }, { kind: 'club' }, '阿橘', true, true],
  ] as const)('of %s has its author', async (_case, part, row, author, badge, reportable) => {
    const panel = await showPanel({ items: [message(1, part)], row: { ...service, ...row } })
    expect(panel.get('.message-avatar').attributes('aria-label')).toBe(`查看${author}的资料`)
    expect([panel.find('.app-badge').exists(), Boolean(button('举报'))]).toEqual([badge, reportable])
  })

  test('of the steward lists the steps that have a name; those that still run stand below', async () => {
    const tool_steps = [{ label: '查网络' }, { label: ' ' }, null, { label: '重连', ok: false }]
    const items = [message(1, { sender_user_id: null, sender_is_steward: true, payload: { tool_steps } })]
    const panel = await showPanel({ items, row: service })
    expect(panel.get('summary').text()).toContain('已完成 2 项操作')
    expect(panel.findAll('details li').map((step) => step.classes().join() + step.text())).toEqual([
      'done查网络',
      'error重连',
    ])

    const step = { id: 'a', tool: '', label: '正在测速', doneLabel: '测了速' }
    for (const [state, words] of [
      ['running', '正在测速'],
      ['done', '测了速'],
    ] as const) {
      useChat().applyStewardToolStep(5, { ...step, state })
      await pass()
      expect(panel.get('[aria-label=管家正在执行操作] li').text()).toBe(words)
    }
  })

  test.each([
    ['in its conversation', service, true],
    ['between two players', {}, false],
  ])('that asks in the steward’s name to repair this computer, %s', async (_where, row, isAsked) => {
    const items = [message(1, { payload: { network_repair: 'auth' } })]
    const panel = await showPanel({ items, row })
    expect(panel.findComponent({ name: 'NetworkRepairCard' }).exists()).toBe(isAsked)
  })

  test('that failed says why and is sent again from its row', async () => {
    vi.mocked(api.sendMessage).mockRejectedValueOnce(failure(400, '含有敏感词'))
    const panel = await showPanel()
    useChat().enqueue(5, { body: '你好' })
    await pass()
    await press('发送失败：含有敏感词，重试')
    expect([
      panel.findAll('[aria-label=发送中]').length,
      vi.mocked(api.sendMessage).mock.calls.length,
    ]).toEqual([1, 2])
  })
})

describe('revoking', () => {
  const mine = (ageMs: number, seq = 1) =>
    message(seq, { sender_user_id: ME, created_at: new Date(Date.now() - ageMs).toISOString() })

  test('is offered to the sender for two minutes', async () => {
    const panel = await showPanel({ items: [mine(119_000), mine(60_000, 2), message(3)] })
    const offers = () => panel.findAll('.action').filter((action) => action.text() === '撤回').length
    expect(offers()).toBe(2)
    await pass(1000)
    expect(offers()).toBe(1)
    await pass(59_000)
    expect(offers()).toBe(0)
  })

  test('is offered to an agent for whatever a person wrote, in that club only', async () => {
    vi.mocked(api.isAgentOfConversationClub)
      .mockResolvedValueOnce(true)
      .mockReturnValue(new Promise(() => {}))
    const items = [
      mine(9e6),
      message(2),
      message(3, { kind: 'checkin' }),
      message(4, { sender_user_id: null }),
    ]
    const panel = await showPanel({ items, row: { kind: 'club' } })
    expect(panel.findAll('.message').map((row) => row.text().includes('撤回'))).toEqual([
      true,
      true,
      false,
      false,
    ])
    await press('撤回')
    useChat().merge(6, [message(1)])
    await panel.setProps({ conversationId: 6 })
    expect(text()).not.toContain('撤回')
  })

  test('keeps its question open when it fails', async () => {
    vi.spyOn(api, 'revokeMessage')
      .mockRejectedValueOnce(failure(409, '太晚了'))
      .mockResolvedValue(undefined as never)
    await showPanel({ items: [mine(0)] })
    await press('撤回')
    await press('撤回')
    expect(text()).toContain('太晚了')
    await press('撤回')
    expect([text().includes('消息已撤回'), button('撤回')]).toEqual([true, undefined])
  })
})

describe('reporting', () => {
  test.each([
    [{ body: '字'.repeat(60) }, '字'.repeat(60)],
    [{ body: '字'.repeat(61) }, `${'字'.repeat(60)}…`],
    [{ kind: 'dice', payload: { value: 4 } }, '掷出了 4 点'],
    [{ kind: 'dice' }, '[掷骰子]'],
    [{ kind: 'dice', revoked_at: 'then' }, '消息已撤回'],
    [{ kind: 'invite', payload: { room_id: 1, code: 'ABCD' } }, '房间邀请 · 房间号 ABCD'],
  ])('shows %j in one line', (part, preview) => {
    expect(previewOf(message(1, part))).toBe(preview)
  })

  test('lets go of a stalled request, and can be tried again', async () => {
    const report = vi
      .spyOn(api, 'reportMessage')
      .mockReturnValueOnce(new Promise((_, reject) => setTimeout(reject, 30_000, new NoAnswerError())))
      .mockResolvedValue()
    await showPanel({ items: [message(1)] })
    await press('举报')
    await press('提交')
    expect(button('提交中…')!.disabled).toBe(true)
    await pass(30_000)
    expect(document.querySelector('dialog [role=alert]')).not.toBeNull()
    await press('提交')
    expect(report).toHaveBeenLastCalledWith(101, { reason: 'ad', note: '' })
    expect(text()).not.toContain('举报这条消息')
  })
})

describe('the menu of a message', () => {
  const members = [{ user_id: 2 }] as never
  const offered = () =>
    machine.app.popupMenu.mock.lastCall?.[0].map((item: { label?: string }) => item.label ?? '|').join(' ')

  test.each([
    ['a friend’s text', '.bubble', {}, {}, '复制 查看资料 | 举报'],
    ['an own text', '.bubble', { sender_user_id: ME }, { members }, '复制 查看资料 | 撤回'],
    ['a teammate’s die', '.bubble', { kind: 'dice' }, { members }, '@阿橘 查看资料 | 举报'],
    ['a teammate’s avatar', '.message-avatar', {}, { members }, '@阿橘 查看资料'],
    [
      'an avatar in a room that is over',
      '.message-avatar',
      {},
      { members, readonlyReason: '散了' },
      '查看资料',
    ],
    ['a greeting', '.bubble', { kind: 'checkin_greeting', sender_user_id: null }, {}, undefined],
  ])('on %s', async (_case, target, part, props, items) => {
    await (await showPanel({ items: [message(1, part)], props })).get(target).trigger('contextmenu')
    await pass()
    expect(offered()).toBe(items)
  })

  test('mentions a member of the club, and opens without that when the server stalls', async () => {
    const panel = await showPanel({ items: [message(1)], row: { kind: 'club' } })
    await panel.get('textarea').setValue('问')
    vi.mocked(api.listMentionMembers).mockResolvedValueOnce({ items: members, can_mention_all: false })
    machine.app.popupMenu.mockResolvedValueOnce('mention').mockResolvedValue('copy')
    await panel.get('.bubble').trigger('contextmenu')
    await pass()
    expect(panel.get('textarea').element.value).toBe('问 @阿橘 ')

    vi.mocked(api.listMentionMembers).mockReturnValue(new Promise(() => {}))
    await panel.get('.bubble').trigger('contextmenu')
    await pass(2000)
    expect([offered(), machine.app.copyText.mock.calls]).toEqual(['复制 查看资料 | 举报', [['第1句']]])
  })
})

describe('the banner of an authorised repair', () => {
  const detail = (session = {}, fullAccess = true) => ({
    session: { status: 'active', ...session },
    jobs: [
      { state: 'succeeded', action: 'inspect' },
      { state: 'queued', action: 'network_test' },
    ],
    fullAccess,
  })

  test.each([
    ['staff', { service_member_user_id: 2 }, detail()],
    ['another conversation’s session', {}, detail({ conversation_id: 6 })],
    ['a closed session', {}, detail({ status: 'closed' })],
    ['a session without access', {}, detail({}, false)],
  ])('is not for %s', async (_case, row, session) => {
    machine.stewardRepair.read.mockResolvedValue(session)
    await showPanel({ row: { ...service, ...row } })
    expect(text()).not.toContain('已授权')
  })

  test('names the job, goes with the authorisation, and stops asking off screen', async () => {
    const { read, permission } = machine.stewardRepair
    read.mockResolvedValueOnce(detail())
    read.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 100, detail())))
    const panel = await showPanel({ row: service })
    expect(text()).toContain('已授权管家检查并修复这台电脑 · 正在执行：联网测试')
    await pass(1500)
    await press('取消授权')
    await pass(100)
    expect([permission.mock.calls, text().includes('已授权')]).toEqual([[[false]], false])
    await panel.setProps({ active: false })
    await pass(10_000)
    expect(read).toHaveBeenCalledTimes(2)
  })
})

test('inside a tour the panel runs on the names of its schema and on bare demo messages', async () => {
  const { fields, actions } = teachingModelSchemas.ChatPanel
  const draft = ref('')
  const demo = {
    ...fields,
    ...Object.fromEntries(actions.map((name) => [name, () => ''])),
    list: [{ id: -200, seq: 1, sender_user_id: -2, kind: 'text', body: '欢迎' }],
    chat: { hasNewer: () => false },
    bodyOf: ({ body }: { body: string }) => body,
    senderLabel: () => '小北',
    draft,
    draftView: computed(() => ({ text: draft.value })),
    onInput: (event: Event) => (draft.value = (event.target as HTMLTextAreaElement).value),
  }
  const model = new Proxy(demo, {
    get(target, name) {
      if (typeof name === 'string' && !name.startsWith('__') && !(name in target)) throw new Error(name)
      return Reflect.get(target, name)
    },
  })
  const scope = { id: 'tour', person: () => undefined, model: () => model }
  const panel = await showPanel({ global: { provide: { [teachingScopeKey as symbol]: scope } } })
  await panel.get('textarea').setValue('大家好')
  expect(panel.get('.chat-panel > .stream .message-avatar').attributes('aria-label')).toBe('查看小北的资料')
  expect([text().includes('欢迎'), button('发送')!.disabled]).toEqual([true, false])
  expect(api.listMessages).not.toHaveBeenCalled()
})
