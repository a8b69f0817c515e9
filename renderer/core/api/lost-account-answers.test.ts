import { expect, test } from 'vitest'
import { useAccount } from '../data'
import { api } from '.'
import { useLostAnswers } from './lost-answers.fixture'

const { served, lose } = useLostAnswers()

const me = (fields: object) => ({ user: { id: 7, nickname: '小满', avatar_url: '', ...fields } })
const blocks = (...ids: number[]) => ({ items: ids.map((id) => ({ blocked_user_id: id, reason: '' })) })
const ticket = { id: 3, subject: '进不去房间' }
const filed = { category: 'network', subject: '进不去房间', body: '一直转圈', urgent: false, tags: [] }
const said = { id: 5, sender_kind: 'user', body: '还是不行', created_at: '' }
const person = { name: '张三', id_number: '1', consent: true }

test.each<[string, () => Promise<unknown>, string, string, object, object, unknown?]>([
  [
    'phone number',
    () => api.bindPhone('13800000001', '1'),
    'POST /me/identities/phone',
    'GET /me',
    me({ phone: '' }),
    me({ phone: '13800000001' }),
    me({ phone: '13800000001' }).user,
  ],
  [
    'e-mail address',
    () => api.bindEmail('a@b.cn', '1'),
    'POST /me/identities/email',
    'GET /me',
    me({ email: null }),
    me({ email: 'a@b.cn' }),
  ],
  [
    'avatar',
    () => api.selectAvatarPreset('fox'),
    'POST /me/avatar/preset',
    'GET /me',
    me({}),
    me({ avatar_url: '/fox' }),
    me({ avatar_url: '/fox' }).user,
  ],
  [
    'authenticator, whose recovery codes nobody has seen',
    () => api.confirmTotpBinding('123456'),
    'POST /me/mfa/totp/confirm',
    'GET /me/mfa',
    { enabled: false },
    { enabled: true },
    { recovery_codes: [] },
  ],
  [
    'block',
    () => api.blockUser({ userId: 2 }),
    'POST /me/blocks',
    'GET /me/blocks',
    blocks(),
    blocks(2),
    blocks(2).items,
  ],
  ['lifted block', () => api.unblockUser(2), 'DELETE /me/blocks/2', 'GET /me/blocks', blocks(2), blocks()],
  [
    'ticket, and not an older one of the same words',
    () => api.playerCreateTicket(filed, [ticket as never]),
    'POST /support/tickets',
    'GET /support/tickets',
    { items: [ticket] },
    { items: [{ ...ticket, id: 4 }, ticket] },
    { id: 4 },
  ],
  [
    'reply, although the same was said before',
    () => api.playerReplyTicket(3, '还是不行', [said]),
    'POST /support/tickets/3/messages',
    'GET /support/tickets/3',
    { ...ticket, messages: [said] },
    { ...ticket, messages: [said, { ...said, id: 6 }] },
  ],
  [
    'real-name check',
    () => api.realnameApi.start(person, 8),
    'POST /me/realname',
    'GET /me/realname',
    { id: 8, status: 'failed' },
    { id: 9, status: 'pending' },
    { id: 9, status: 'pending' },
  ],
])('a %s is told by what the server has, when the answer got lost', async (...row) => {
  const [, change, route, look, before, after, answer] = row
  expect(await lose(change, route, look, before, after)).toEqual(answer)
})

test('a slow answer about one setting holds up no other', async () => {
  served.answers['PATCH /me'] = (fields) =>
    'nickname' in fields ? new Promise(() => {}) : { id: 7, ...fields }
  api.saveProfile({ nickname: '大满' }).catch(() => {})
  await api.saveProfile({ avatar_url: 'x.png' })
  expect(useAccount().currentUser).toMatchObject({ nickname: '大满', avatar_url: 'x.png' })
})
