import { expect, test, vi } from 'vitest'
import { stepsToPlatform } from './reachability'
import { failureCode } from './stages'

test.each(['dns', 'tcp', 'api'] as const)('%s that hangs ends as a time-out', async (layer) => {
  const limit = new AbortController()
  const step = stepsToPlatform('http://127.0.0.1:9', fetch)[layer](limit.signal)
  limit.abort(new DOMException('', 'TimeoutError'))
  expect(await step.catch(failureCode)).toBe('ETIMEDOUT')
})

test('an answer that was kept from before is none', async () => {
  const request = vi.fn(async () => new Response())
  await stepsToPlatform('http://127.0.0.1:9', request).api(new AbortController().signal)
  expect(request).toHaveBeenCalledWith(
    'http://127.0.0.1:9/healthz',
    expect.objectContaining({ cache: 'no-store' }),
  )
})
