import { expect, test } from 'vitest'
import { isMembershipUsable, membershipState } from './club-membership'

const now = '2026-03-07T12:00:00Z'
const paid = {
  club_id: 2,
  access_until: '2026-03-07T12:00:01Z',
  joined_at: null,
  banned_at: null,
  subscribed: true,
}

test.each([
  ['a paid entry', paid, 'active', true],
  ['one that ends this moment', { ...paid, access_until: now }, 'expired', false],
  ['time left without a subscription', { ...paid, subscribed: false }, 'expired', true],
  ['a ban with time left', { ...paid, banned_at: now }, 'banned', false],
  ['a ban without ever paying', { ...paid, banned_at: now, access_until: null }, 'banned', false],
  ['never paid', { ...paid, access_until: null }, 'joined', false],
  ['no entry', undefined, 'non-member', false],
])('%s', (_case, entry, state, usable) => {
  const time = Date.parse(now)
  expect([membershipState(entry, time), isMembershipUsable(entry, time)]).toEqual([state, usable])
})
