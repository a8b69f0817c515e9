/*
 * Defines the records for orders, tickets and gift codes, along with the platform's prices and
 * payment methods, and builds the demo tickets and gifts of the first account. Both seed functions
 * write every date as an offset from the clock, so the demo data has valid, used and expired items
 * whenever it is created. `createWorld` calls each of them once and keeps the returned arrays,
 * while its map of orders starts empty. Amounts are whole cents throughout.
 */
import type {
  GiftCode,
  PaymentMethod,
  PlatformPricing,
  TicketBatch,
  TicketLedgerEntry,
} from '@vostrala/api/records/commerce'
import type { Clock } from './clock'
import { DAY } from './clock'
import { FIRST_CLUB } from './clubs'
import { FIRST_USER } from './people'

export interface Order {
  order_no: string
  user_id: number
  kind: 'membership' | 'ticket' | 'gift_code'
  club_id: number | null
  quantity: number
  amount_cents: number
  gateway: string
  status: 'pending' | 'paid' | 'closed' | 'failed' | 'refunded' | 'partially_refunded'
  /** Proves that a return address belongs to this payment. */
  receipt: string
  created_at: string
}

/**
 * The owner is added to the API's record here, since the batches of all users share one array.
 * Code that answers a user must filter by `user_id`.
 */
interface OwnedBatch extends TicketBatch {
  user_id: number
}

interface TicketEntry extends TicketLedgerEntry {
  user_id: number
}

export interface GiftBatch {
  id: number
  user_id: number
  order_no: string
  days: number
  max_price_cents: number
  /** The only club where the codes can be used. Missing if any club accepts them. */
  club_id?: number
  created_at: string
  codes: GiftCode[]
}

/**
 * `Required` makes both prices mandatory, and the ticket balance is left out because it is no
 * price. A ticket costs 100 cents, which is 1.00, against a list price of 1.50.
 */
export const platformPrices: Required<Omit<PlatformPricing, 'ticket_balance'>> = {
  membership: { price_cents: 1500, list_price_cents: 2000, promo_label: '', promo_ends_at: null },
  ticket: { price_cents: 100, list_price_cents: 150, promo_label: '限时', promo_ends_at: null },
}

export const paymentMethods: PaymentMethod[] = [
  { code: 'alipay-main', gateway: 'alipay', display_name: '支付宝', test_mode: false },
  { code: 'wechat-main', gateway: 'wechat', display_name: '微信支付', test_mode: false },
  { code: 'sandbox', gateway: 'sandbox', display_name: '测试支付', test_mode: true },
]

/**
 * The entries run from newest to oldest, and have to agree with the batches by hand, because
 * neither is computed from the other. For example, entry 7102 adds the 5 tickets of batch 7002,
 * and entry 7101 adds the 3 of batch 7001.
 */
export function seedTickets(clock: Clock): { batches: OwnedBatch[]; entries: TicketEntry[] } {
  // `days` counts forwards: 18 expires in 18 days, -3 expired three days ago, and null sets no
  // date.
  const batch = (id: number, source: string, quantity: number, remaining: number, days: number | null) => ({
    id,
    user_id: FIRST_USER,
    source,
    source_club_name: source === 'monthly' ? '萤火联机社' : '',
    quantity,
    remaining,
    expires_at: days === null ? '' : clock.iso(days * DAY),
  })
  // Here `days` counts backwards, unlike in `batch`: 6 means six days ago.
  const entry = (id: number, delta: number, note: string, days: number, target = '') => ({
    id,
    user_id: FIRST_USER,
    delta,
    note,
    created_at: clock.iso(-days * DAY),
    source_club_name: '',
    target_club_name: target,
  })
  return {
    batches: [
      batch(7001, 'monthly', 3, 2, 18),
      batch(7002, 'purchase', 5, 5, null),
      batch(7003, 'registration', 1, 0, -3),
    ],
    entries: [
      entry(7103, -2, '兑换会员', 2, '萤火联机社'),
      entry(7102, 5, '购买日卡', 6),
      entry(7101, 3, '月累计签到奖励', 12),
    ],
  }
}

export function seedGifts(clock: Clock): GiftBatch[] {
  // `part` is spread last, so it overrides the defaults. Code 7214 gets only an expiry date of
  // yesterday and keeps the status `valid`, so the status alone doesn't show that a code has
  // expired.
  const code = (id: number, text: string, part: Partial<GiftCode> = {}): GiftCode => ({
    id,
    code: text,
    status: 'valid',
    expires_at: clock.iso(5 * DAY),
    ...part,
  })
  return [
    {
      id: 7201,
      user_id: FIRST_USER,
      order_no: 'VSL20240101A1',
      days: 30,
      max_price_cents: 2000,
      created_at: clock.iso(-2 * DAY),
      codes: [
        code(7211, 'GIFT-7K2M-QX4P'),
        code(7212, 'GIFT-9WTR-3HVD'),
        code(7213, 'GIFT-2BNC-8LFA', {
          status: 'used',
          redeemer_user_id: FIRST_USER + 9,
          redeemed_club_name: '夜猫子俱乐部',
          redeemed_at: clock.iso(-DAY),
        }),
        code(7214, 'GIFT-5XEA-6MJU', { expires_at: clock.iso(-DAY) }),
        code(7215, 'GIFT-8DYS-4ZKG', { status: 'void' }),
      ],
    },
    {
      id: 7202,
      user_id: FIRST_USER,
      order_no: '',
      days: 7,
      max_price_cents: 1200,
      club_id: FIRST_CLUB + 1,
      created_at: clock.iso(-20 * DAY),
      codes: [code(7221, 'CLUB-4HNQ-7TWB', { expires_at: null })],
    },
  ]
}
