/*
 * Checks which single title `PlayerTitle` picks from a player's medals. `show` puts them in the
 * shared people store before it mounts, so the store is reset after each test.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import { usePeople } from '../core/directories'
import { teachingScopeKey } from '../teaching'
import PlayerTitle from './PlayerTitle.vue'

afterEach(() => usePeople().reset())

const slot = (name: string, honor: string[] = []) => ({
  medal: { name, color: '' },
  honor: honor.map((title) => ({ name: title, color: '' })),
})

function show(medals: object, provide = {}) {
  usePeople().upsert({ id: 7, nickname: '阿橘', medals } as never)
  return mount(PlayerTitle, { props: { id: 7 }, global: { provide } })
}

// JavaScript lists an integer-like key such as 2048 before the other keys, so taking the first
// entry would fail the first case.
test.each([
  ['the general title before a game’s', { 2048: slot('矿工'), '': slot('元老') }, '元老'],
  ['an honor where the main title has no name', { '': slot('', ['', '冠军']), mc: slot('矿工') }, '冠军'],
  ['a game’s title without a general one', { '': { medal: null, honor: [] }, mc: slot('矿工') }, '矿工'],
  ['nothing without a title', { '': slot('') }, ''],
])('shows %s', (_case, medals, shown) => {
  expect(show(medals).text()).toBe(shown)
})

// The store does hold 元老 here, so the empty text is due to the teaching scope alone.
test('a tour shows no real titles', () => {
  expect(show({ '': slot('元老') }, { [teachingScopeKey as symbol]: {} }).text()).toBe('')
})
