import type { GiftCode, GiftCodeBatch } from '@vostrala/api/records/commerce'
import { api } from '../../core/api'

export type GiftCodeStatus = GiftCode['status'] | 'expired'

export const giftCodeStatusLabels: Record<GiftCodeStatus, string> = {
  valid: '未使用',
  used: '已兑换',
  void: '已作废',
  expired: '已过期',
}

const isGiftCodeExpired = ({ expires_at }: GiftCode, now = Date.now()): boolean =>
  Date.parse(expires_at ?? '') <= now

export const giftCodeStatus = (code: GiftCode, now = Date.now()): GiftCodeStatus =>
  code.status === 'valid' && isGiftCodeExpired(code, now) ? 'expired' : code.status

export const validGiftCodes = (codes: readonly GiftCode[], now = Date.now()): string[] =>
  codes.filter((code) => giftCodeStatus(code, now) === 'valid').map(({ code }) => code)

export function countGiftCodeStatuses(codes: readonly GiftCode[], now = Date.now()) {
  const counts: Record<GiftCodeStatus, number> = { valid: 0, used: 0, void: 0, expired: 0 }
  for (const code of codes) counts[giftCodeStatus(code, now)] += 1
  return counts
}

export const joinGiftCodes = (codes: readonly string[]): string => codes.join('\n')

/** The number of codes that have expired or were voided. */
export const lapsedCount = ({ quantity, used_count, valid_count }: GiftCodeBatch): number =>
  Math.max(0, quantity - used_count - valid_count)

/** Searches the list page by page, because the server can't look up a batch by its order. */
export async function findGiftCodeBatch(orderNo: string, firstPage = 1): Promise<GiftCodeBatch | undefined> {
  for (let page = firstPage; ; page += 1) {
    const { items, total, page_size } = await api.listMyGiftCodes(page)
    const found = items.find((batch) => batch.order_no === orderNo)
    if (found || !items.length || page * page_size >= total) return found
  }
}
