/*
 * Builds the growth page from an owned title and the step after it. The shared `titleShown` drives
 * the toggle, the shown mark and the display slots, so these agree.
 */
import { ref } from 'vue'
import { demoStat } from '../demo/growth'
import type { DemoMembers } from '../scope/world'
import type { SoftwareDemo } from './demo'

export function growthView({ title, titleShown, world }: SoftwareDemo): DemoMembers<'GrowthView'> {
  const next = { ...title, id: -31, name: '渐入佳境', owned: false, exp_required: 1200 }
  // `percent` is a fixed number and isn't worked out from `exp`, so it doesn't follow changed
  // figures.
  const ladder = {
    game: title.game,
    current: title,
    next,
    exp: demoStat.exp,
    start: title.exp_required,
    percent: 20,
    stat: demoStat,
    hasNormalTitles: true,
    honors: [],
  }
  return {
    totals: ref(demoStat),
    mine: ref([title]),
    grouped: ref({ games: [ladder] }),
    remainText: () => '继续联机，积累下一枚头衔',
    busyMedal: ref(0),
    // Takes no title, because `mine` holds just one.
    isDisplayed: () => titleShown.value,
    toggleDisplay: world.guarded(() => void (titleShown.value = !titleShown.value)),
    gameDisplays: () => (titleShown.value ? [{ medal_id: title.id, slot: 0 }] : []),
    monthly: ref(null),
    monthlyGames: ref([]),
    history: ref([]),
    ledger: ref([]),
    reasonText: {},
  }
}
