import { computed, onScopeDispose, shallowReactive, watch } from 'vue'

const running = shallowReactive(new Set<symbol>())

/** True from placing an order until its receipt is closed, or until the payment has ended without one. */
export const paymentRunning = computed(() => running.size > 0)

/** Resolves when the running payment has ended. */
export const paymentEnded = (): Promise<void> =>
  new Promise((resolve) => watch(paymentRunning, () => resolve(), { once: true }))

/** Sets `paymentRunning` while `isRunning` is true, at most until the caller's scope ends. */
export function usePaymentRunning(isRunning: () => boolean): void {
  const payment = Symbol('payment')
  // Synchronous, so that a page or dialog that opens by itself in the same moment doesn't replace the payment.
  watch(isRunning, (now) => (now ? running.add(payment) : running.delete(payment)), {
    immediate: true,
    flush: 'sync',
  })
  onScopeDispose(() => running.delete(payment))
}
