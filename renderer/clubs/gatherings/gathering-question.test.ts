/*
 * Opens the invitation to a gathering by filling `joinCodePrompt` and mounting the dialog over
 * canned answers, one for each route. The tests then read the text, the button and the requests
 * sent. Answers for the first load must be in place before `open` runs, while the answer to a
 * sign-up can be swapped between two presses.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useAccount } from '../../core/data'
import {
  appRouter,
  at,
  control,
  DAY,
  held,
  pass,
  press,
  refusal,
  text,
  useShop,
} from '../../membership/shop.fixture'
import { joinCodePrompt } from '../../rooms'
import GatheringInviteDialog from './GatheringInviteDialog.vue'

const shop = useShop()
const LIST = 'GET /clubs/1/gatherings'
const JOIN = 'POST /clubs/1/gatherings/5/join'

const gathering = {
  id: 5,
  club_id: 1,
  game: '方块纪元',
  starts_at: at(DAY),
  playstyle_label: '新档开荒',
  intensity_label: '轻松',
  max_players: 4,
  joined: 3,
  joined_by_me: false,
}
/**
 * Gives back a function, the form in which `shop.answers` holds an answer, with `part` laid over
 * the base gathering.
 */
const listed =
  (part = {}) =>
  () => ({ items: [{ ...gathering, ...part }] })

let resolve: ReturnType<typeof vi.fn<(join: boolean) => void>>
beforeEach(() => {
  resolve = vi.fn()
  shop.answers['GET /clubs/1'] = () => ({ club: { id: 1, name: '萤火' } })
})

/**
 * Returns a function instead of the path itself, because the tests navigate later and need the
 * path of that moment.
 */
async function open() {
  const router = appRouter()
  joinCodePrompt.value = { kind: 'gathering', clubId: 1, gatheringId: 5, resolve }
  await shop.show(GatheringInviteDialog, {}, [router])
  await vi.dynamicImportSettled()
  await pass()
  return () => router.currentRoute.value.fullPath
}

// The 'over' row lists only gathering 6, so number 5, which the prompt asks for, isn't found. With
// 4 of 4 places taken the button is disabled, except for a user who is already in: it then leads
// to the club.
test.each([
  ['free', listed(), '萤火 · 方块纪元', '报名', true],
  ['full', listed({ joined: 4 }), '新档开荒', '已满员', false],
  [
    'full, with the user in it',
    listed({ joined: 4, joined_by_me: true }),
    '4/4 人',
    '已报名，去俱乐部',
    true,
  ],
  ['over', listed({ id: 6 }), '这场组局已结束或已关闭。', '去俱乐部看看', true],
  ['unknown, for the list failed', refusal('读不到'), '读不到', '重试', true],
])('a gathering that is %s', async (_case, answer, said, button, enabled) => {
  shop.answers[LIST] = answer
  await open()
  expect(text()).toContain(said)
  expect(control(button).disabled).toBe(!enabled)
})

test('signed out, nothing is said of the gathering', async () => {
  useAccount().currentUser = null
  await open()
  expect(text()).toContain('登录后可查看组局信息')
  expect(shop.sent(LIST)).toEqual([])
})

test('a sign-up is sent once, may be repeated after a failure, and leads to the club', async () => {
  shop.answers[LIST] = listed()
  shop.answers[JOIN] = refusal('这局已经满员')
  const path = await open()
  await press('报名')
  expect(text()).toContain('这局已经满员')

  // Holds the second sign-up open, so that the press on '报名中…' falls while it is still running.
  // That press must send nothing: the two requests counted are the refused one and this one.
  const answer = held()
  shop.answers[JOIN] = answer.answer
  await press('报名')
  await press('报名中…')
  expect(shop.sent(JOIN)).toHaveLength(2)
  await answer.give({})
  // The prompt is resolved once, with false even though the sign-up succeeded, and then emptied.
  expect([path(), resolve.mock.calls, joinCodePrompt.value]).toEqual(['/clubs?club=1', [[false]], null])
})

test('the question waits for a dialog that has come first, but not for words that were left unsent', async () => {
  shop.answers[LIST] = listed()
  // Unsent words in a focused field must not hold the question back; only the dialog element does.
  // The field therefore stays until the end, while the dialog is removed halfway.
  const box = document.body.appendChild(document.createElement('textarea'))
  box.value = '开黑'
  box.focus()
  const other = document.body.appendChild(document.createElement('dialog'))
  await open()
  expect(text()).toBe('')
  other.remove()
  await pass(500)
  await vi.dynamicImportSettled()
  await pass()
  expect(text()).toContain('是否报名组局')
  box.remove()
})
