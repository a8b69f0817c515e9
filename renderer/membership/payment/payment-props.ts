import type { OrderRequest } from '@vostrala/api/records/commerce'

export type PaymentKind = OrderRequest['kind']
export type PaymentStage = 'quote' | 'paying' | 'waiting' | 'done'

export interface InlinePaymentOptions {
  /** Nothing can be started. */
  disabled: boolean
  /** Day tickets are offered beside it and get the primary button. */
  preferTickets: boolean
  /** Any other club's membership would do as well. */
  anyClub?: boolean
}

export interface PaymentProps {
  kind: PaymentKind
  clubId?: number | null
  clubName?: string
  /** When given for a membership, even empty, the dialog only redeems this code. */
  initialRedeemCode?: string
  /** Stands in its owner's dialog, without a frame of its own. */
  inline?: InlinePaymentOptions
  returnToQuoteOnAbandon?: boolean
}

export interface PaymentPaid {
  method: 'payment' | 'redeem'
  accessUntil?: string
  /** Only of a redeemed code. */
  days?: number
}

/** The club whose fee is paid; null for what the platform itself sells. */
export const pricedClubId = ({ kind, clubId }: PaymentProps) => (kind === 'membership' && clubId) || null

export const goods = {
  membership: { title: '开通会员', maximum: 3, quantityUnit: '个月', priceUnit: '月' },
  ticket: { title: '购买日卡', maximum: 24, quantityUnit: '张', priceUnit: '张' },
  gift_code: { title: '购买赠送兑换码', maximum: 24, quantityUnit: '个', priceUnit: '个' },
} satisfies Record<PaymentKind, unknown>
