import type { LoginOutcome } from '@vostrala/api/records/session'
import { api } from '../../core/api'
import { failureText } from '../../ui'
import { useQrTicket } from './qr-ticket'

/** Signs this client in with a QR code that the phone app scans. */
export function useQrLogin(onDone: (outcome: LoginOutcome) => void) {
  const qr = useQrTicket({
    create: api.startDesktopQrLogin,
    every: 1500,
    async check({ id, secret = '' }, isCurrent) {
      let applying = false
      /** Called when the phone has confirmed, before the login changes anything in this client. */
      const stillWanted = () => {
        applying = isCurrent()
        if (applying) {
          qr.status.value = 'done'
          qr.keep()
        }
        return applying
      }
      try {
        const { status, phone, outcome } = await api.pollDesktopQrLogin(id, secret, stillWanted)
        // An `outcome` means that the session has changed. The login is then finished, even if the user has left.
        if (outcome) {
          qr.end('done')
          return onDone(outcome)
        }
        if (!isCurrent()) return
        if (phone) qr.phone.value = phone
        if (status === 'denied' || status === 'expired') qr.end(status)
        else if (status === 'pending' || status === 'scanned' || status === 'done') qr.status.value = status
      } catch (failure) {
        // A failed poll isn't shown, because the next one may succeed. A failed login is shown: it won't come again.
        if (applying && isCurrent()) qr.end('error', failureText(failure, '登录失败，请重试'))
      }
    },
  })
  return qr
}
