import type { PhoneRecord, QrLoginTicket } from '@vostrala/api/records/account'
import { onMounted, onScopeDispose, ref, shallowRef } from 'vue'
import { failureText, useCountdown } from '../../ui'

type QrStatus = 'loading' | 'pending' | 'scanned' | 'approved' | 'done' | 'denied' | 'expired' | 'error'

interface Options {
  create: () => Promise<QrLoginTicket>
  /** Asks the server for the phone's progress and shows it. `isCurrent` returns false once the answer isn't wanted. */
  check: (ticket: QrLoginTicket, isCurrent: () => boolean) => Promise<void>
  /** The pause between an answer and the next poll, in ms. */
  every: number
}

/** A QR code for a phone to scan: requested when the view appears, polled until it ends, renewed on request. */
export function useQrTicket({ create, check, every }: Options) {
  const status = ref<QrStatus>('loading')
  const error = ref('')
  const ticket = shallowRef<QrLoginTicket>()
  const phone = shallowRef<PhoneRecord>()
  /** Increased when pending answers have become stale. */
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
    // The old QR code is removed, because it would look as if it could still be scanned.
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
    /** Stops the countdown. Called when the user has confirmed: only the server decides then when the code expires. */
    keep: expiry.stop,
  }
}
