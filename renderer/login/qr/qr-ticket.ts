import type { PhoneRecord, QrLoginTicket } from '@vostrala/api/records/account'
import { onMounted, onScopeDispose, ref, shallowRef } from 'vue'
import { failureText, useCountdown } from '../../ui'

type QrStatus = 'loading' | 'pending' | 'scanned' | 'approved' | 'done' | 'denied' | 'expired' | 'error'

interface Options {
  create: () => Promise<QrLoginTicket>
  /** Asks the server how far the phone is and shows it; `isCurrent` turns false once nobody waits for the answer. */
  check: (ticket: QrLoginTicket, isCurrent: () => boolean) => Promise<void>
  /** Milliseconds from one answer to the next question. */
  every: number
}

/** A QR code that a phone scans: asked for when the view appears, followed until its end, renewed on request. */
export function useQrTicket({ create, check, every }: Options) {
  const status = ref<QrStatus>('loading')
  const error = ref('')
  const ticket = shallowRef<QrLoginTicket>()
  const phone = shallowRef<PhoneRecord>()
  /** Raised whenever the answers on their way have lost their meaning. */
  let generation = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const expiry = useCountdown(() => end('expired'))

  function abandon() {
    generation += 1
    clearTimeout(timer)
    expiry.stop()
  }

  function end(final: QrStatus, reason = '') {
    abandon()
    status.value = final
    error.value = reason
  }

  async function refresh() {
    end('loading')
    // The old picture would look good for another scan.
    ticket.value = undefined
    phone.value = undefined
    const own = generation
    try {
      const created = await create()
      if (own !== generation) return
      ticket.value = created
      status.value = 'pending'
      expiry.start(created.expires_in * 1000)
      askLater()
    } catch (failure) {
      if (own === generation) end('error', failureText(failure, '二维码生成失败'))
    }
  }

  function askLater() {
    clearTimeout(timer)
    timer = setTimeout(ask, every)
  }

  async function ask() {
    const own = generation
    await check(ticket.value!, () => own === generation)
    if (own === generation) askLater()
  }

  onMounted(refresh)
  onScopeDispose(abandon)
  return {
    status,
    error,
    ticket,
    phone,
    refresh,
    end,
    ask,
    askLater,
    /** The user has confirmed: from here on only the server says when the code ends. */
    keep: expiry.stop,
  }
}
