import type { TicketBatch, TicketLedgerEntry } from '@vostrala/api/records/commerce'
import { formatMonthDayTime } from '../../core/format'

const ticketSourceLabels: Record<string, string> = {
  legacy: '历史日卡迁移',
  purchase: '购买',
  registration: '注册奖励',
  daily: '每日登录奖励',
  weekly: '每周登录奖励',
  monthly_login: '每月登录奖励',
  admin_adjust: '人工发放',
  redeem: '兑换码',
  monthly: '月累计签到奖励',
  campaign: '活动奖励',
}

export interface TicketRow {
  id: number
  title: string
  figure: string
  details: string[]
  look?: 'credit' | 'spent'
}

export function batchRow(batch: TicketBatch, now = Date.now()): TicketRow {
  const { id, source, source_club_name, remaining, quantity, expires_at } = batch
  const end = expires_at ? `兑换截止：${formatMonthDayTime(expires_at)}` : '永久有效'
  const expired = Date.parse(expires_at) <= now
  const spent = expired || remaining === 0
  return {
    id,
    title: `${source_club_name || '平台'} · ${ticketSourceLabels[source] ?? source}`,
    figure: `${remaining} / ${quantity} 张`,
    details: [spent ? `${end} · ${expired ? '已过期' : '已用完或已收回'}` : end],
    look: spent ? 'spent' : undefined,
  }
}

export function ledgerRow(entry: TicketLedgerEntry): TicketRow {
  const { id, note, delta, created_at, source_club_name: source, target_club_name: target } = entry
  const clubs = [source && `来源：${source}`, target && `用于：${target}`].filter(Boolean).join(' · ')
  return {
    id,
    title: note || '日卡变动',
    figure: `${delta > 0 ? '+' : ''}${delta} 张`,
    details: [formatMonthDayTime(created_at), clubs].filter(Boolean),
    look: delta > 0 ? 'credit' : undefined,
  }
}
