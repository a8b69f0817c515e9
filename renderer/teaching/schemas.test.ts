/*
 * Checks the finished schema table for name clashes within a view and for starting values.
 */
import { expect, test } from 'vitest'
import { teachingModelSchemas } from './schemas'

test('no member of a view is named twice', () => {
  for (const [view, { fields, actions }] of Object.entries(teachingModelSchemas)) {
    const names = [...Object.keys(fields), ...actions]
    // An action that repeats a field or another action makes the set smaller.
    expect(new Set(names).size, view).toBe(names.length)
  }
})

test('fields start from their defaults, the unset ones without a value', () => {
  const { ClubsView, SocialView } = teachingModelSchemas
  expect(ClubsView.fields).toMatchObject({ clubId: null, roomAccessError: '', gatheringAction: 0 })
  // Without the key, `in` would give false, not undefined.
  expect('initialRedeemCode' in ClubsView.fields && ClubsView.fields.initialRedeemCode).toBe(undefined)
  expect(SocialView.fields.conversationFilter).toBe('all')
})
