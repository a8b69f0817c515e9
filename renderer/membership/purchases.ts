import { computed } from 'vue'
import { accountState, readAccountPref, useAccount, writeAccountPref } from '../core/data'
import type { MembershipSnapshot } from './membership-snapshot'
import type { PaymentKind } from './payment/payment-props'

/** An order that can still be paid, or whose end the user hasn't seen yet. */
export interface LeftOrder {
  orderNo: string
  kind: PaymentKind
  clubId: number | null
  placedAt: number
  /** The membership that the order extends, as it was before the order. */
  before?: MembershipSnapshot
}

/** A redemption of day tickets without an answer. It may have worked: a new request could use the tickets twice. */
export interface LeftRedemption {
  requestId: string
  days: number
  /** `balance` and `membership` are from before the redemption. */
  balance: number
  membership: MembershipSnapshot
  since: number
}

/** The account's purchases on this computer, kept over restarts for as long as the user might pay for them again. */
interface Purchases {
  orders: LeftOrder[]
  /** New memberships, each as the account showed it before. They are removed once the account shows the new end. */
  arriving: (MembershipSnapshot & { since: number })[]
  /** The unanswered redemption of day tickets. */
  redemption?: LeftRedemption
}

const KEY = 'purchases'
/** After this time, nobody pays an order any more, and the user needn't be told of an earlier payment. */
const KEPT_MS = 24 * 3_600_000

const userId = () => useAccount().currentUser?.id

const isList = (value: unknown) => Array.isArray(value) && value.every(Boolean)

function load(): Purchases {
  try {
    const stored: Purchases = JSON.parse(readAccountPref(userId(), KEY) ?? '{}')
    const { orders, arriving, redemption } = stored
    if (isList(orders) && isList(arriving) && (!redemption || redemption.membership)) return stored
  } catch {
    // If the stored value can't be read, the pages that need it must open all the same.
  }
  return { orders: [], arriving: [] }
}

const changed = accountState<Purchases | null>(() => null)
export const purchases = computed(() => changed.value ?? load())

export function changePurchases(part: Partial<Purchases>): void {
  if (!userId()) return
  changed.value = { ...purchases.value, ...part }
  writeAccountPref(userId(), KEY, JSON.stringify(changed.value))
}

/** A time in the future also counts as recent: the user may have set the clock back since it was stored. */
export const isRecent = (time: number, mostMs = KEPT_MS): boolean => Math.abs(Date.now() - time) < mostMs
