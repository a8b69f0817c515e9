import type { SupportTicketMessage, SupportTicketStatus } from '@vostrala/api/records/support'
import type { Tone } from '../../ui'

/** The server may later send other statuses. These are shown without a label. */
export const ticketStatuses: Partial<Record<SupportTicketStatus, { label: string; tone: Tone }>> = {
  new: { label: '已提交', tone: 'info' },
  open: { label: '处理中', tone: 'info' },
  pending_user: { label: '等你回复', tone: 'brand' },
  solved: { label: '已解决', tone: 'success' },
  closed: { label: '已结束', tone: 'idle' },
}

/** Returns the text of a system message, which says what has happened to the ticket. */
export function ticketSystemText(payload: SupportTicketMessage['payload']) {
  const days = payload?.days ?? 7
  switch (payload?.kind) {
    case 'auto_solved':
      return `你有 ${days} 天没有回复，我们先把这条标记为已解决。有问题随时回复，会自动重新打开。`
    case 'auto_closed':
      return `解决后 ${days} 天内没有新的回复，这条反馈已结束。`
    case 'closed_by_user':
      return '你结束了这条反馈。'
    default:
      return '状态已更新。'
  }
}
