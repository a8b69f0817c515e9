import { computed, reactive, ref, watch } from 'vue'
import { api } from '../../../core/api'
import { changeResource, useResource } from '../../../core/resources'
import type { PageActions } from './actions'
import type { EventRecord } from './event'
import type { Members } from './members'

const registrationTexts: Record<string, string> = {
  pending: '待确认',
  confirmed: '已确认',
  checked_in: '已签到',
  no_show: '未出席',
}

/** The user's registration for the event. */
export function useEventRegistration({ event }: EventRecord, { run, actionError }: PageActions) {
  const registrationsQuery = reactive(
    useResource('my-registrations', [], { enabled: () => event.value !== null }),
  )
  const registration = computed(() =>
    registrationsQuery.data.find(({ event_id }) => event_id === event.value?.id),
  )
  const status = computed(() => registration.value?.status ?? '')

  const signingUp = ref(false)
  const creatingTeam = ref(false)
  // If the server completes a request that has timed out, the open form closes and the failure's message disappears.
  watch([() => registration.value !== undefined, () => registration.value?.team_id], ([signedUp, teamId]) => {
    if (signedUp) signingUp.value = false
    if (teamId) creatingTeam.value = false
    actionError.value = ''
  })

  const dropOut = () =>
    run(async () => {
      const { id } = event.value!
      await api.cancelEventRegistration(id)
      // Changes the list at once: the server's new list may take long, and the old one would still offer the button.
      changeResource('my-registrations', [], (rows) => rows.filter(({ event_id }) => event_id !== id))
    }, '取消失败')

  return {
    registrationsQuery,
    registration,
    registrationText: computed(() => registrationTexts[status.value] ?? '已报名'),
    roomEligible: computed(() => ['confirmed', 'checked_in'].includes(status.value)),
    signingUp,
    creatingTeam,
    dropOut,
  } satisfies Members
}

export type Registration = ReturnType<typeof useEventRegistration>
