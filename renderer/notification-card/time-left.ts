/*
 * Computes how much of a notification's lifetime is left, against a clock that ticks every 100 ms
 * until the calling scope ends.
 */
import { computed, onScopeDispose, ref, watch } from 'vue'
import type { NotificationItem } from '../../bridge'
import { notificationLifetime } from '../../bridge/records/preferences'

const REDRAW = 100

/** The share of a notification's time that is left, from 0 to 1. */
export function useTimeLeft(item: () => NotificationItem) {
  const now = ref(Date.now())
  const tick = () => (now.value = Date.now())
  const clock = setInterval(tick, REDRAW)
  onScopeDispose(() => clearInterval(clock))
  watch(item, tick)

  return computed(() => {
    const { expiresAt, remainingMs } = item()
    // Without an expiry time the share rests on `remainingMs`, so ticks don't move it.
    const left = expiresAt === null ? remainingMs : expiresAt - now.value
    return Math.min(1, Math.max(0, left / notificationLifetime))
  })
}
