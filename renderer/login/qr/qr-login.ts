import type { LoginOutcome } from '@vostrala/api/records/session'
import { api } from '../../core/api'
import { failureText } from '../../ui'
import { useQrTicket } from './qr-ticket'

/** Signs this client in by a code that the phone app scans. */
export function useQrLogin(onDone: (outcome: LoginOutcome) => void) {
  const qr = useQrTicket({
    create: api.startDesktopQrLogin,
    every: 1500,
    async check({ id, secret = '' }, isCurrent) {
      let applying = false
      /** Asked when the phone has confirmed, before anything of this client changes. */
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
        // Applied already: dropping it now would leave an account half signed in.
        if (outcome) {
          qr.end('done')
          return onDone(outcome)
        }
        if (!isCurrent()) return
        if (phone) qr.phone.value = phone
        if (status === 'denied' || status === 'expired') qr.end(status)
        else if (status === 'pending' || status === 'scanned' || status === 'done') qr.status.value = status
      } catch (failure) {
        // The next question may find the server again; a login that can't be applied won't come twice.
        if (applying && isCurrent()) qr.end('error', failureText(failure, '登录失败，请重试'))
      }
    },
  })
  return qr
}
