import { computed, reactive, watch } from 'vue'
import { formatDate, formatMonthDayTime, formatTime } from '../../../core/format'
import { apiBase } from '../../../core/request'
import { useResource } from '../../../core/resources'
import { useWorkspace } from '../../../core/workspace'
import { useNow } from '../../../ui'
import {
  enrollPhaseText,
  eventPhase,
  eventStatusText,
  eventTierText,
  type EventPhase,
} from '../../events/rules'
import type { Members } from './members'

const eventTime = (time?: string) => `${formatDate(time)}\u00a0${formatTime(time)}`.trim()

const signupLabels: Partial<Record<EventPhase, string>> = {
  ended: '活动已结束',
  upcoming: '报名还没开始',
  closed: '报名已经截止',
}

/** The event and its current phase. */
export function useEventRecord(slug: string) {
  const eventQuery = reactive(useResource('event-detail', [slug], { enabled: slug !== '' }))
  const event = computed(() => eventQuery.data)
  /** Keeps the phase up to date: somebody may be waiting on this page for the sign-up to open. */
  const now = useNow()
  const phase = computed(() => (event.value ? eventPhase(event.value, now.value) : 'open'))

  const enrollWindow = computed(() => {
    const { enroll_starts_at: start, enroll_ends_at: end } = event.value ?? {}
    if (!start && !end) return ''
    return `${start ? eventTime(start) : '即日起'} 至 ${end ? eventTime(end) : '活动结束'}`
  })

  // The events page opens with the event that was last viewed here.
  watch(
    () => event.value?.id,
    (id) => {
      if (id) useWorkspace().selectedEvent = id
    },
    { immediate: true },
  )

  return {
    eventQuery,
    event,
    contentAssetBase: `${apiBase()}/public/events/${encodeURIComponent(slug)}/assets`,
    phase,
    ended: computed(() => phase.value === 'ended'),
    enrollOpen: computed(() => phase.value === 'open'),
    status: computed(() => (event.value ? eventStatusText(event.value, now.value) : '')),
    enrollWindow,
    signupLabel: computed(() => signupLabels[phase.value] ?? '立即报名'),
    eventTierText,
    enrollPhaseText,
    eventTime,
    dateTime: formatMonthDayTime,
  } satisfies Members
}

export type EventRecord = ReturnType<typeof useEventRecord>
