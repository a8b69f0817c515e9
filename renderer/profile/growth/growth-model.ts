import type { Medal } from '@vostrala/api/records/growth'
import { computed, ref, watch } from 'vue'
import { formatMonthDayTime } from '../../core/format'
import { useResource } from '../../core/resources'
import { pointDelta, points, pointText } from '../../people'
import { groupTitles } from './title-groups'
import { useWornTitles } from './worn-titles'

/** How many minutes per month earn points in each game, if the server sends no limit. */
const CAP_MINUTES = 6000

const reasonText: Record<string, string> = {
  room_time: '游戏时长',
  event_award: '赛事奖励',
  admin_adjust: '人工调整',
}

function hours(minutes?: number | null): string {
  if (!minutes) return '0 分钟'
  if (minutes < 60) return `${minutes} 分钟`
  const rest = minutes % 60
  return `${Math.floor(minutes / 60)} 小时${rest ? ` ${rest} 分` : ''}`
}

/** Says what is missing for the next title. `missing` is experience: 1 for each minute online, 60 for each point. */
function remainText(missing: number): string {
  const exp = Math.max(0, missing)
  return `还需 ${Math.ceil(exp / 60)} 积分 · 约 ${hours(exp)}`
}

export function useGrowthModel() {
  const growth = useResource('growth', [])
  const medals = useResource('medals', [])
  const records = useResource('exp-ledger', [])
  const resources = [growth, medals, records]
  const { actionError, ...titles } = useWornTitles()

  /** The error of loading. Empty after the user has closed it, or when loading has succeeded. */
  const loadError = ref('')
  watch(
    () => resources.map(({ errorText }) => errorText.value).find(Boolean) ?? '',
    (text) => (loadError.value = text),
    { immediate: true, flush: 'sync' },
  )

  const mine = computed(() => growth.data.value?.medals ?? [])
  const monthly = computed(() => {
    const told = growth.data.value?.monthly
    return told ? { ...told, cap_minutes: told.cap_minutes ?? CAP_MINUTES } : null
  })
  const awardTime = ({ awarded_at }: Partial<Medal>) => Date.parse(awarded_at ?? '') || 0

  return {
    loading: computed(() => resources.some(({ loading }) => loading.value)),
    error: computed({
      get: () => actionError.value || loadError.value,
      set: () => (actionError.value = loadError.value = ''),
    }),
    points,
    totals: computed(() => growth.data.value?.totals ?? null),
    hours,
    mine,
    monthly,
    monthlyGames: computed(() => monthly.value?.per_game ?? []),
    monthlyPercent: (used: number) =>
      Math.min(Math.max((used / (monthly.value?.cap_minutes ?? CAP_MINUTES)) * 100, 0), 100),
    grouped: computed(() => ({ games: groupTitles(growth.data.value?.games ?? [], medals.data.value) })),
    pointDelta,
    ...titles,
    remainText,
    pointText,
    history: computed(() =>
      mine.value.toSorted((one, other) => awardTime(other) - awardTime(one) || other.id - one.id),
    ),
    dateTime: formatMonthDayTime,
    /** Null if the records couldn't be loaded. */
    ledger: computed(() => (records.errorText.value ? null : records.data.value)),
    reasonText,
  }
}
