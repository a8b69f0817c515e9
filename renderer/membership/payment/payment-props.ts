import type { OrderRequest } from '@vostrala/api/records/commerce'

export type PaymentKind = OrderRequest['kind']
export type PaymentStage = 'quote' | 'paying' | 'waiting' | 'done'

export interface InlinePaymentOptions {
  /** The user can't start a payment or redeem a code. */
  disabled: boolean
  /** Whether day tickets are offered beside the payment. They get the primary button then. */
  preferTickets: boolean
  /** Whether the membership of any other club would serve the user as well. */
  anyClub?: boolean
}

export interface PaymentProps {
  kind: PaymentKind
  clubId?: number | null
  clubName?: string
  /** If this is set for a membership, even to an empty text, the dialog only redeems this code. */
  initialRedeemCode?: string
  /** If this is set, the payment is part of its owner's dialog and has no frame of its own. */
  inline?: InlinePaymentOptions
  returnToQuoteOnAbandon?: boolean
}

export interface PaymentPaid {
  method: 'payment' | 'redeem'
  accessUntil?: string
  /** Only set for a redeemed code. */
  days?: number
}

/** The club whose fee is paid; null for what the platform itself sells. */
export const pricedClubId = ({ kind, clubId }: PaymentProps) => (kind === 'membership' && clubId) || null

export const goods = {
  membership: { title: '开通会员', maximum: 3, quantityUnit: '个月', priceUnit: '月' },
  ticket: { title: '购买日卡', maximum: 24, quantityUnit: '张', priceUnit: '张' },
  gift_code: { title: '购买赠送兑换码', maximum: 24, quantityUnit: '个', priceUnit: '个' },
} satisfies Record<PaymentKind, unknown>
