/*
 * Checks what `validateProblemContext` keeps and converts, and which error text each bad field
 * gives.
 */
import { expect, test } from 'vitest'
import { validateProblemContext } from './problem-context'

test('keeps the known fields in their order, and the time in UTC', () => {
  // The keys are out of order on purpose, and the test id has exactly the 64 characters allowed.
  const problem = {
    extra: 1,
    relatedSoftware: true,
    occurredAt: '2026-12-26T20:00:00+08:00',
    sharedTestId: 'a_B-1'.padEnd(64, '0'),
    role: 'host',
  }
  const validated = validateProblemContext(problem)
  expect(validated).toMatchObject({ role: 'host', occurredAt: '2026-12-26T12:00:00.000Z' })
  expect(Object.keys(validated)).toEqual(['role', 'sharedTestId', 'occurredAt', 'relatedSoftware'])
  expect(validateProblemContext(undefined)).toEqual({})
})

// Lengths are one above the limit: 65 and 2001. Null is refused, as only undefined gets the
// default.
test.each([
  [null, '问题上下文无效'],
  [[], '问题上下文无效'],
  [{ role: 'guest' }, '房间角色无效'],
  [{ sharedTestId: 'a'.repeat(65) }, '双端测试编号无效'],
  [{ sharedTestId: 'a.b' }, '双端测试编号无效'],
  [{ steps: 'a'.repeat(2001) }, '问题上下文字段过长或格式无效'],
  [{ discoveryMethod: 'luck' }, '搜索方式无效'],
  [{ occurredAt: 'yesterday' }, '故障时间无效'],
  [{ relatedSoftware: 1 }, '软件线索选项无效'],
])('%j', (problem, sentence) => {
  expect(() => validateProblemContext(problem)).toThrow(sentence)
})
