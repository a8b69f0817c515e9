import { expect, test } from 'vitest'
import { normalizeNotificationPrefs } from './preferences'

test.each([
  [null, 'custom', 'bottom-right'],
  ['system', 'custom', 'bottom-right'],
  [{ mode: 'system', corner: 'middle' }, 'system', 'bottom-right'],
  [{ mode: ['off'], corner: 'top-left' }, 'custom', 'top-left'],
])('notification preferences of %j', (value, mode, corner) => {
  expect(normalizeNotificationPrefs(value)).toEqual({ mode, corner })
})
