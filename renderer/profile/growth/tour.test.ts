/*
 * Mounts the growth page with the model of a guided tour and checks that a title can be put on
 * there without a request. The tour's scope is provided under `teachingScopeKey`, and the click
 * changes `shown`, which the model reads back to mark the title as worn.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { teachingScopeKey, type TeachingScope } from '../../teaching'
import { teachingModelSchemas } from '../../teaching/schemas'
import GrowthView from './GrowthView.vue'

enableAutoUnmount(afterEach)

const title = { id: -30, name: '初露锋芒', game: '我的世界', kind: 'exp', owned: true, exp_required: 600 }
const stat = { exp: 720, minutes: 720, rooms_played: 6 }
/**
 * The one state behind `isDisplayed` and `toggleDisplay`. It belongs to the module, so a further
 * test would have to reset it.
 */
const shown = ref(false)

/** As little as a tour gives: the schema's defaults, and a few demo values over them. */
const model = () => ({
  ...Object.fromEntries(
    Object.entries(teachingModelSchemas.GrowthView.fields).map(([name, value]) => [name, ref(value)]),
  ),
  totals: ref(stat),
  mine: ref([title]),
  grouped: ref({
    games: [
      {
        game: '我的世界',
        current: title,
        exp: 720,
        start: 600,
        percent: 20,
        stat,
        hasNormalTitles: true,
        honors: [],
      },
    ],
  }),
  ledger: ref([]),
  points: (exp: number) => Math.floor(exp / 60),
  pointDelta: String,
  hours: () => '12 小时',
  isDisplayed: () => shown.value,
  gameDisplays: () => [],
  toggleDisplay: () => (shown.value = !shown.value),
})

test('inside a tour the title on the ladder is put on by a click, and nothing asks the server', async () => {
  // The spy is set before mounting, so that requests made while the page loads are counted too.
  const fetch = vi.spyOn(globalThis, 'fetch')
  const scope = { id: 'tour', person: () => undefined, model } as unknown as TeachingScope
  const page = mount(GrowthView, {
    global: { provide: { [teachingScopeKey as symbol]: scope }, directives: { tooltip: {} } },
  })
  // 720 experience make 720 / 60 = 12 points.
  expect(page.get('.overview').text()).toContain('总积分12')
  const target = page.get('.title-progress .progress-medal')
  await target.get('button').trigger('click')
  expect(target.text()).toContain('展示中')
  expect(fetch).not.toHaveBeenCalled()
})
