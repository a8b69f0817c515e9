import { expect, test, vi } from 'vitest'
import { held, pass, useServedPage } from '../../../core/api/served-page.fixture'
import { eventOf } from '../event.fixture'
import { useRegistrationForm } from './registration-form'

const page = useServedPage([])
const known = {
  defaults: {
    contact_qq: '10001',
    contact_phone: '',
    game_nicknames: [
      { game: 'cards', game_nickname: '牌友' },
      { game: 'blocks', game_nickname: '方块人' },
    ],
  },
}

async function open(fields = {}) {
  const done = vi.fn()
  const form = useRegistrationForm(eventOf(fields), done)
  await pass()
  return { ...form, done }
}

test('what is known fills only empty fields, is waited for, and two clicks sign up once', async () => {
  const defaults = held()
  Object.assign(page.answers, {
    'GET /my/registrations': defaults.answer,
    'POST /events/5/register': () => ({}),
  })
  const { form, submit, done } = await open()
  form.contact_qq = '77777'
  void submit()
  void submit()
  await defaults.give(known)
  expect(page.sent('POST /events/5/register')).toEqual([
    { team_name: '', contact_qq: '77777', note: '', game_nickname: '方块人', contact_phone: '' },
  ])
  expect(done).toHaveBeenCalledOnce()
})

test('without an answer about earlier sign-ups the form is sent all the same', async () => {
  Object.assign(page.answers, {
    'GET /my/registrations': () => new Promise(() => {}),
    'POST /events/5/register': () => ({}),
  })
  const { submit, done } = await open()
  void submit()
  await pass(5000)
  expect(done).toHaveBeenCalledOnce()
})

test('a team with a free place can be joined at once, in place of a name for one’s own', async () => {
  const team = { id: 1, name: '红', is_locked: false, member_count: 3 }
  Object.assign(page.answers, {
    'GET /my/registrations': () => known,
    'GET /events/5/teams': () => ({
      team_member_limit: 4,
      items: [team, { ...team, id: 2, member_count: 4 }, { ...team, id: 3, is_locked: true }],
    }),
    'POST /events/5/register': () => ({}),
  })
  const { form, teamChoices, teamId, role, submit } = await open({ self_service_teams: true })
  expect(teamChoices.value.map(({ label }) => label)).toEqual(['先不选，报名后再组队', '红（3 / 4 人）'])
  form.team_name = '白'
  teamId.value = '1'
  role.value = 'substitute'
  await submit()
  teamId.value = ''
  await submit()
  const [joining, alone] = page.sent('POST /events/5/register')
  expect(joining).toMatchObject({ team_name: '', team_id: 1, team_role: 'substitute' })
  expect(alone).toMatchObject({ team_name: '白' })
  expect(alone).not.toHaveProperty('team_role')
})

test.each(['1380000000', '23800000000'])('the phone number %s is not sent', async (phone) => {
  page.answers['GET /my/registrations'] = () => known
  const { form, submit, error } = await open()
  form.contact_phone = phone
  await submit()
  expect(error.value).toBe('联系电话需为 11 位手机号')
  expect(page.sent('POST /events/5/register')).toEqual([])
})
