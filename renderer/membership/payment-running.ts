import { computed, onScopeDispose, shallowReactive, watch } from 'vue'

const running = shallowReactive(new Set<symbol>())

/** From the placing of an order until its receipt is closed, or the payment has ended otherwise. */
export const paymentRunning = computed(() => running.size > 0)

/** Settles when the payment that runs has ended. */
export const paymentEnded = (): Promise<void> =>
  new Promise((resolve) => watch(paymentRunning, () => resolve(), { once: true }))

/** Counts as a running payment while `isRunning` holds, at most as long as the scope that calls this. */
export function usePaymentRunning(isRunning: () => boolean): void {
  const payment = Symbol('payment')
  // At once: what comes unasked in the same moment must not take the payment away.
  watch(isRunning, (now) => (now ? running.add(payment) : running.delete(payment)), {
    immediate: true,
    flush: 'sync',
  })
  onScopeDispose(() => running.delete(payment))
}
