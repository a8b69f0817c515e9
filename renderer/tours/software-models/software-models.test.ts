/*
 * Checks the demo models without mounting a view: the search, the reset, the events link and the
 * player card. Each case creates its own scope, so no choice passes from one to the next.
 */
import type { LeaderboardRow } from '@vostrala/api/records/growth'
import type { RoomSummary } from '@vostrala/api/records/rooms'
import type { PlayerCard } from '@vostrala/api/records/social'
import { expect, test } from 'vitest'
import type { Ref } from 'vue'
import { createTeachingScope } from '../scope/create-scope'

// 'PLAY88' finds a room and 'play' finds none, because the search is case-sensitive.
test.each([
  ['', [-78, -79]],
  ['PLAY88', [-79]],
  ['小镇', [-78]],
  ['play', []],
])('the lobby’s search for "%s" leaves the rooms %j', (word, found) => {
  const lobby = createTeachingScope().model('LobbyView', {})
  const { keyword, filtered } = lobby as { keyword: Ref<string>; filtered: Ref<RoomSummary[]> }
  keyword.value = word
  expect(filtered.value.map(({ id }) => id)).toEqual(found)
})

test('the next step finds the first choices again', () => {
  const { software, model } = createTeachingScope()
  const { period, me } = model('LeaderboardView', {}) as { period: Ref<string>; me: Ref<LeaderboardRow> }
  const growth = model('GrowthView', {}) as { toggleDisplay(): void; isDisplayed(): boolean }
  const clubs = model('ClubsView', {}) as { openClub(id: number): void; selected: Ref<{ id: number }> }
  // A function, because the three values have to be read again after each change.
  const shown = () => [me.value.rank, growth.isDisplayed(), clubs.selected.value.id]

  // The three changes move each value away from its start: rank 12 to 18, the title from hidden to
  // shown, and club -10 to -11.
  period.value = 'all'
  growth.toggleDisplay()
  clubs.openClub(-11)
  expect(shown()).toEqual([18, true, -11])
  software.reset()
  // The models aren't created again, so this also proves that `reset` reaches the refs they
  // already hold.
  expect(shown()).toEqual([12, false, -10])
})

test('the navigation leads to the events only when there are some', () => {
  const { software, model } = createTeachingScope()
  const { links } = model('SideNav', {}) as { links: Ref<{ to: string }[]> }
  expect(links.value).toHaveLength(5)
  software.hasEvents.value = true
  expect(links.value.map(({ to }) => to)).toEqual(expect.arrayContaining(['/events']))
})

// Player 77 isn't in the demo and gets the fallback card, which doesn't count as the user's own.
test.each([
  [-3, '木木', false],
  [-1, '我', true],
  [77, '小橘', false],
])('the card of player %i is that of %s', (userId, nickname, isMe) => {
  const card = createTeachingScope().model('PlayerDialog', { props: { userId } })
  const { profile, isMe: own } = card as { profile: Ref<PlayerCard>; isMe: Ref<boolean> }
  expect([profile.value.player.nickname, own.value]).toEqual([nickname, isMe])
})
