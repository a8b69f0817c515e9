/*
 * Checks that a change to a conversation whose answer got lost is settled by reading the
 * conversation list. The table gives that list before and after a change: the call must fail on
 * the first state and succeed on the second. Opening a direct conversation works differently,
 * because the request itself is sent again.
 */
import { expect, test } from 'vitest'
import { api } from '.'
import { useLostAnswers } from './lost-answers.fixture'
import { at } from './served-page.fixture'

const { served, lose } = useLostAnswers()

const row = (fields: object) => ({ items: [{ id: 4, muted: false, pinned: true, ...fields }] })
const nobody = { items: [] }

test.each<[string, () => Promise<unknown>, string, object, object, unknown?]>([
  [
    'mute',
    () => api.updateConversation(4, { muted: true }),
    'PATCH /conversations/4',
    row({}),
    row({ muted: true }),
  ],
  ['deletion', () => api.leaveConversation(4), 'DELETE /me/conversations/4', row({}), nobody],
  [
    'answer to a member',
    () => api.resolveClubServiceConversation(4),
    'POST /conversations/4/resolve',
    row({ service_pending: true }),
    row({ service_pending: false }),
  ],
  [
    'pause of the AI',
    () => api.setClubServiceAIReply(4, true),
    'POST /conversations/4/ai-reply',
    row({ ai_paused_until: at(-1000) }),
    row({ ai_paused_until: at(60_000) }),
    { ai_paused_until: at(60_000) },
  ],
])('a %s whose answer got lost is told by what the server has', async (...row) => {
  // Rows without a sixth value leave `answer` undefined, which is what a change without a return
  // value must resolve to.
  const [, change, route, before, after, answer] = row
  expect(await lose(change, route, 'GET /conversations', before, after)).toEqual(answer)
})

test('a conversation whose opening got no answer is opened by asking again', async () => {
  // The handler takes one reply per post, so the first post gets the 504 and the second one the
  // conversation.
  const answers = [new Response('', { status: 504 }), { id: 4 }]
  served.answers['POST /conversations/direct'] = () => answers.shift()
  expect(await api.openDirectConversation(8)).toEqual({ id: 4 })
})
