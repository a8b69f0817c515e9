import type { CheckinStatus } from '@vostrala/api/records/clubs'
import { computed, ref, watch } from 'vue'
import { onResourceChange, useAccount } from '../../core/data'
import { useAlarm, useServerClock } from './server-clock'

/** Whether the user may check in now. This ends with the membership, by the server's clock and without a request. */
export function useCheckinEligibility(
  clubId: () => number,
  status: () => CheckinStatus | null,
  enabled: () => boolean,
  refresh: () => unknown,
) {
  const account = useAccount()
  const serverNow = useServerClock(status)
  const alarm = useAlarm()
  const membership = computed(() => account.myClubs.find((entry) => entry.club_id === clubId()))
  const expired = ref(false)

  function evaluate() {
    alarm.clear()
    const left = Date.parse(membership.value?.access_until ?? '') - serverNow()
    expired.value = left <= 0
    if (!enabled() || !(left > 0)) return
    alarm.set(left, () => {
      evaluate()
      if (expired.value) refresh()
    })
  }
  watch([enabled, () => membership.value?.access_until, () => status()?.server_time], evaluate, {
    immediate: true,
  })

  const refreshIfEnabled = () => enabled() && refresh()
  // Every answer to `/me` creates new objects, so only their text shows whether the membership has changed.
  watch(() => JSON.stringify(membership.value), refreshIfEnabled)
  onResourceChange(['account'], refreshIfEnabled)

  return computed(
    () =>
      Boolean(status()?.enabled && status()?.can_checkin) && !expired.value && !membership.value?.banned_at,
  )
}
