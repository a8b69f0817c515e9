import { ApiError } from '@vostrala/api/error'
import { ref, watch } from 'vue'
import { api } from '../../core/api'
import { failureText } from '../../ui'
import { lastScan } from './phone-scan'
import { useQrTicket } from './qr-ticket'

/** Signs a phone in to this client's account after the user has confirmed that the phone is theirs. */
export function usePhoneLogin() {
  const deciding = ref(false)
  const qr = useQrTicket({
    create: api.startMobileQr,
    every: 2000,
    async check({ id }, isCurrent) {
      try {
        const { status, phone } = await api.getQrTicket(id)
        if (!isCurrent()) return
        if (phone) qr.phone.value = phone
        if (status === 'done' || status === 'denied') qr.end(status)
        else if (status === 'scanned' && qr.status.value === 'pending') qr.status.value = status
      } catch (failure) {
        if (isCurrent() && failure instanceof ApiError && failure.status === 404) qr.end('expired')
      }
    },
  })

  // The push about a scan arrives before the next poll. The status is then requested immediately.
  watch(lastScan, (scan) => {
    if (qr.status.value === 'pending' && scan?.ticketId === qr.ticket.value?.id) void qr.ask()
  })

  async function decide(allow: boolean) {
    const id = qr.ticket.value?.id
    if (deciding.value || !id) return
    deciding.value = true
    qr.error.value = ''
    try {
      await api.confirmQrLogin(id, allow)
      if (!allow) return qr.end('denied')
      qr.status.value = 'approved'
      qr.keep()
      // If the code expired while the decision was being sent, the polling has ended. This starts it again.
      qr.askLater()
    } catch (failure) {
      qr.error.value = failureText(failure, '操作失败，请重试')
    } finally {
      deciding.value = false
    }
  }

  return { ...qr, deciding, decide }
}
