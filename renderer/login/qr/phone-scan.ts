import type { Push } from '@vostrala/ws-protocol'
import { shallowRef } from 'vue'

/** The last scan by a phone that the server has reported. */
export const lastScan = shallowRef<{ ticketId: string; at: number }>()

export function notePhoneLoginTicket({ ticket_id: ticketId }: Push<'push.qr.scanned'>) {
  if (typeof ticketId === 'string' && ticketId) lastScan.value = { ticketId, at: Date.now() }
}
