import { DOMWrapper } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { held, settle, show, signIn } from '../social.fixture'
import AddFriendDialog from './AddFriendDialog.vue'
import FriendGroupInput from './FriendGroupInput.vue'

const page = new DOMWrapper(document.body)
const player = (id: number, flags = {}) => ({ player: { id, passport_id: `${id}` }, ...flags })

async function lookUp(typed: string) {
  await page.get('[aria-label="通行证 ID"]').setValue(typed)
  await page.get('form').trigger('submit')
  await settle()
}

test.each([
  [' 1234 5678 ', {}, '发送好友申请'],
  ['12345678', { is_friend: true }, '已是好友'],
  ['12345678', { is_self: true }, '这是你自己'],
])('looking up "%s" %j ends in "%s"', async (typed, flags, outcome) => {
  await signIn({ 'GET /players/by-passport/12345678': player(2, flags) })
  await show(AddFriendDialog)
  await lookUp(typed)
  expect(page.get('[aria-live]').text()).toMatch(new RegExp(`通行证 ID 2\\s*${outcome}$`))
})

test('the player found goes as soon as another id is typed, and a late answer brings nobody back', async () => {
  const late = held()
  await signIn({ 'GET /players/by-passport/2': player(2), 'GET /players/by-passport/23': late.answer })
  await show(AddFriendDialog)
  await lookUp('2')
  expect(page.text()).toContain('通行证 ID 2')
  await lookUp('23')
  await page.get('[aria-label="通行证 ID"]').setValue('234')
  await late.release(player(23))
  expect(page.text()).not.toMatch(/通行证 ID \d/)
})

test.each(['0123', '1'.repeat(16), '12a', '../1'])('"%s" is no passport id', async (typed) => {
  await signIn()
  await show(AddFriendDialog)
  await page.get('input').setValue(typed)
  expect(page.get<HTMLButtonElement>('[type="submit"]').element.disabled).toBe(true)
})

test('a request is reported as sent only for the player who got it', async () => {
  const request = held()
  const { sent } = await signIn({
    'GET /players/by-passport/2': player(2),
    'GET /players/by-passport/3': player(3),
    'POST /friends/requests': request.answer,
  })
  await show(AddFriendDialog)
  await lookUp('2')
  await page.get('[aria-label="好友申请附言"]').setValue(' 你好 ')
  await page.get('[aria-live] form').trigger('submit')
  await lookUp('3')
  await request.release()
  expect(sent('POST /friends/requests')[0]!.body).toEqual({ user_id: 2, message: '你好', source: 'search' })
  expect(page.text()).not.toContain('申请已发出')
})

test.each([
  ['', ['固定队', '周末 LOL'], '可选择已有分组，或输入新分组名称；留空则不分组。'],
  [' lol', ['周末 LOL'], '可选择已有分组，或输入新分组名称；留空则不分组。'],
  [' 新队 ', [], '保存后将新建分组「新队」'],
])('the group "%s" suggests %j', async (modelValue, suggestions, status) => {
  const { wrapper } = await show(FriendGroupInput, {
    modelValue,
    groups: ['周末 LOL', ' 固定队', '固定队', ''],
  })
  expect(wrapper.findAll('button').map((button) => button.text())).toEqual(suggestions)
  expect(wrapper.get('[role="status"]').text()).toBe(status)
})
