import { reactive, watch } from 'vue'
import { api } from '../../core/api'
import { featureFlags, useLatest } from '../../core/data'

const MOST_AT_ONCE = 4

/** Loads the monthly fee of each club once. A few are loaded at the same time, the selected club first. */
export function useClubPrices(clubIds: () => number[], selected: () => number | null) {
  const owner = useLatest().begin()
  const prices = reactive(new Map<number, number | 'loading' | 'unavailable'>())
  let running = 0

  async function fetchPrice(id: number) {
    prices.set(id, 'loading')
    running += 1
    const price = await api
      .getClubPricing(id)
      .then(({ membership }) => membership.price_cents)
      .catch(() => 'unavailable' as const)
    running -= 1
    if (owner.aborted) return
    prices.set(id, price)
    fetchNextPrices()
  }

  function fetchNextPrices() {
    if (!featureFlags.payments) return
    const missing = clubIds().filter((id) => !prices.has(id))
    missing.sort((one, other) => Number(other === selected()) - Number(one === selected()))
    for (const id of missing.slice(0, MOST_AT_ONCE - running)) void fetchPrice(id)
  }

  watch([clubIds, selected, () => featureFlags.payments], fetchNextPrices, { immediate: true })
  return prices
}
