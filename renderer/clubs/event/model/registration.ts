import { computed, reactive, ref } from 'vue'
import { api } from '../../../core/api'
import { useResource } from '../../../core/resources'
import type { PageActions } from './actions'
import type { EventRecord } from './event'
import type { Members } from './members'

const registrationTexts: Record<string, string> = {
  pending: '待确认',
  confirmed: '已确认',
  checked_in: '已签到',
  no_show: '未出席',
}

/** The user's place in the event. */
export function useEventRegistration({ event }: EventRecord, { run }: PageActions) {
  const registrationsQuery = reactive(
    useResource('my-registrations', [], { enabled: () => event.value !== null }),
  )
  const registration = computed(() =>
    registrationsQuery.data.find(({ event_id }) => event_id === event.value?.id),
  )
  const status = computed(() => registration.value?.status ?? '')

  const dropOut = () => run(() => api.cancelEventRegistration(event.value!.id), '取消失败')

  return {
    registrationsQuery,
    registration,
    registrationText: computed(() => registrationTexts[status.value] ?? '已报名'),
    roomEligible: computed(() => ['confirmed', 'checked_in'].includes(status.value)),
    signingUp: ref(false),
    dropOut,
  } satisfies Members
}

export type Registration = ReturnType<typeof useEventRegistration>
