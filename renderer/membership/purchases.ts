import { computed } from 'vue'
import { accountState, readAccountPref, useAccount, writeAccountPref } from '../core/data'
import type { MembershipSnapshot } from './membership-snapshot'
import type { PaymentKind } from './payment/payment-props'

/** An order that can still be paid, or of whose end the user hasn't heard. */
export interface LeftOrder {
  orderNo: string
  kind: PaymentKind
  clubId: number | null
  placedAt: number
  /** The membership that it extends, as it was then. */
  before?: MembershipSnapshot
}

/** A redemption of day tickets that got no answer. The server may have done it: sent anew, it could spend them twice. */
export interface LeftRedemption {
  requestId: string
  days: number
  /** How things stood before it. */
  balance: number
  membership: MembershipSnapshot
  since: number
}

/** What the account has bought on this machine, for as long as its user might pay for it again; over restarts too. */
interface Purchases {
  orders: LeftOrder[]
  /** The memberships that were just obtained, as the account showed them before; kept until it shows the new end. */
  arriving: (MembershipSnapshot & { since: number })[]
  /** Of day tickets. */
  redemption?: LeftRedemption
}

const KEY = 'purchases'
/** Nobody pays an order any more after this, and what was paid before is no news. */
const KEPT_MS = 24 * 3_600_000

const userId = () => useAccount().currentUser?.id

const isList = (value: unknown) => Array.isArray(value) && value.every(Boolean)

function load(): Purchases {
  try {
    const stored: Purchases = JSON.parse(readAccountPref(userId(), KEY) ?? '{}')
    const { orders, arriving, redemption } = stored
    if (isList(orders) && isList(arriving) && (!redemption || redemption.membership)) return stored
  } catch {
    // What can't be read must not keep the pages that ask for it from opening.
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

/** A time to come was noted before the user put the clock back. */
export const isRecent = (time: number, mostMs = KEPT_MS): boolean => Math.abs(Date.now() - time) < mostMs
