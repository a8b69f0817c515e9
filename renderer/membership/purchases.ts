import { computed } from 'vue'
import { accountState, readAccountPref, useAccount, writeAccountPref } from '../core/data'
import type { MembershipSnapshot } from './membership-snapshot'
import type { LeftOrder } from './payment/left-orders'
import type { LeftRedemption } from './tickets/ticket-redemption'

/** What the account has bought on this machine, for as long as its user might pay for it again; over restarts too. */
interface Purchases {
  orders: LeftOrder[]
  /** The memberships that were obtained, as they stand in the account until it shows that. */
  arriving: (MembershipSnapshot & { since: number })[]
  /** Of day tickets. */
  redemption?: LeftRedemption
}

const KEY = 'purchases'
/** Nobody pays an order any more after this, and what was paid before is no news. */
const KEPT_MS = 24 * 3_600_000

const userId = () => useAccount().currentUser?.id

function load(): Purchases {
  const none = { orders: [], arriving: [] }
  try {
    return { ...none, ...(JSON.parse(readAccountPref(userId(), KEY) ?? '{}') as Partial<Purchases>) }
  } catch {
    return none
  }
}

const changed = accountState<Purchases | null>(() => null)
export const purchases = computed(() => changed.value ?? load())

export function changePurchases(part: Partial<Purchases>): void {
  if (!userId()) return
  changed.value = { ...purchases.value, ...part }
  writeAccountPref(userId(), KEY, JSON.stringify(changed.value))
}

export const isRecent = (time: number): boolean => Date.now() - time < KEPT_MS
