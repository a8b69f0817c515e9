import type { Page } from './page'

export interface PriceOffer {
  price_cents: number
  list_price_cents: number
  promo_label: string
  promo_ends_at: string | null
}

export interface PlatformPricing {
  membership: PriceOffer
  /** The price of one day ticket. */
  ticket?: PriceOffer
  ticket_balance?: number
}

export interface PaymentMethod {
  code: string
  gateway: string
  display_name: string
  test_mode: boolean
}

export interface OrderRequest {
  kind: 'membership' | 'ticket' | 'gift_code'
  club_id: number | null
  quantity: number
  gateway: string
  account_code?: string
  channel: string
}

export interface Order {
  order: { order_no: string; status: string }
  ticket_balance?: number
}

export interface OrderCreated extends Order {
  pay: { redirect_url?: string; qr_code?: string }
}

export interface RedeemPreview {
  kind: string
  /** The number of days that the code is worth. */
  value: number
  /** True if the user must choose a club. The code can be used at any club whose fee it covers. */
  needs_club: boolean
  clubs: { id: number; name: string; price_cents: number; eligible: boolean }[]
  club_id: number | null
  club_name: string
  max_price_cents: number
}

export interface RedeemResult {
  kind: string
  days: number
  access_until: string
}

export interface TicketStatus {
  ticket_balance: number
}

export interface TicketRedemptionRequest {
  club_id: number
  quantity: number
  /** Stays the same when a redemption is sent again. */
  request_id: string
}

export interface TicketRedemption {
  access_until_after: string
}

export interface TicketBatch {
  id: number
  source: string
  source_club_name: string
  quantity: number
  remaining: number
  /** Empty when the tickets never expire. */
  expires_at: string
}

export interface TicketBatchPage extends Page<TicketBatch> {
  balance?: number
}

export interface TicketLedgerEntry {
  id: number
  delta: number
  note: string
  created_at: string
  source_club_name: string
  target_club_name: string
}

export interface GiftCodeBatch {
  id: number
  order_no: string
  quantity: number
  days: number
  max_price_cents: number
  created_at: string
  valid_count: number
  used_count: number
}

export interface GiftCode {
  id: number
  code: string
  status: 'valid' | 'used' | 'void'
  expires_at: string | null
  redeemer_user_id?: number
  redeemed_club_name?: string
  redeemed_at?: string
}

export interface GiftCodeBatchDetail {
  codes: GiftCode[]
}
