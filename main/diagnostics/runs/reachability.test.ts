import { expect, test } from 'vitest'
import { stepsToPlatform } from './reachability'
import { failureCode } from './stages'

test.each(['dns', 'tcp', 'api'] as const)('%s that hangs ends as a time-out', async (layer) => {
  const limit = new AbortController()
  const step = stepsToPlatform('http://127.0.0.1:9', fetch)[layer](limit.signal)
  limit.abort(new DOMException('', 'TimeoutError'))
  expect(await step.catch(failureCode)).toBe('ETIMEDOUT')
})
