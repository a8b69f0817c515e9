import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { computed, ref } from 'vue'
import { teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas } from '../../teaching/schemas'
import LeaderboardView from './LeaderboardView.vue'

enableAutoUnmount(afterEach)

const row = { user_id: -1, rank: 12, exp: 720, minutes: 720 }
const period = ref('month')

/** As little as a tour gives: the schema's defaults, and a few demo values over them. */
const model = () => ({
  ...Object.fromEntries(
    Object.entries(teachingModelSchemas.LeaderboardView.fields).map(([name, value]) => [name, ref(value)]),
  ),
  period,
  game: ref('all'),
  gameList: ref([]),
  clubs: ref([]),
  clubName: String,
  clubId: ref('all'),
  board: ref({ total: 28, items: [row] }),
  me: computed(() => ({ ...row, rank: period.value === 'month' ? 12 : 18 })),
  around: ref([row]),
  isMe: () => true,
  rankTone: () => '',
  points: (exp: number) => Math.floor(exp / 60),
  hours: () => '12 小时',
})

test('inside a tour the two buttons switch between its boards, and nothing asks the server', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch')
  const scope = { id: 'tour', person: () => undefined, model } as unknown as TeachingScope
  const page = mount(LeaderboardView, {
    global: {
      provide: { [teachingScopeKey as symbol]: scope },
      directives: { tooltip: {}, overflowTitle: {} },
    },
  })
  const periods = [...page.get('.filters .period-switch').element.children] as HTMLButtonElement[]
  expect(periods.map(({ localName, textContent }) => [localName, textContent.trim()])).toEqual([
    ['button', '本月'],
    ['button', '累计'],
  ])
  expect(page.get('.mine').text()).toContain('#12')
  periods[1]!.click()
  await page.vm.$nextTick()
  expect(page.get('.mine').text()).toContain('#18')
  expect(fetch).not.toHaveBeenCalled()
})
