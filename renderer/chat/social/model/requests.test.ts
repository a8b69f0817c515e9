import { expect, test, vi } from 'vitest'
import { refreshResources } from '../../../core/data'
import { held, openSocial, refusal, settle, signIn } from '../social.fixture'

test('an accepted request is gone before a slow list comes, which may still hold it', async () => {
  const requests = { incoming: [1, 2].map((id) => ({ id, user_id: 20 + id, message: '' })) }
  const { server } = await signIn({ 'GET /friends/requests': requests })
  const { model } = await openSocial()
  const slow = held()
  server['GET /friends/requests'] = slow.answer
  vi.useFakeTimers()
  const accepted = model.settleRequest(1, 'accept')
  await vi.advanceTimersByTimeAsync(3000)
  await accepted
  vi.useRealTimers()
  const shown = () => model.incomingRequests.map(({ id }) => id)
  expect([model.batchBusy, shown()]).toEqual([false, [2]])
  await slow.release(requests)
  await settle()
  expect(shown()).toEqual([2])
})

test('a list that comes after all ends the failure of its load', async () => {
  const { server } = await signIn({ 'GET /friends/requests': refusal('读不到') })
  const { model } = await openSocial()
  await model.openRequests()
  expect(model.requestsError).toBe('读不到')
  server['GET /friends/requests'] = { incoming: [{ id: 1, user_id: 21, message: '' }] }
  await refreshResources(['friend-requests'])
  expect([model.requestsError, model.requestCount]).toEqual(['', 1])
})
