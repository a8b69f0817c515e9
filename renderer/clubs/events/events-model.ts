import { storeToRefs } from 'pinia'
import { computed, ref, watch } from 'vue'
import { useResource } from '../../core/resources'
import { useSession } from '../../core/session'
import { useWorkspace } from '../../core/workspace'
import { useNow } from '../../ui'
import { useEventCarousel } from './carousel'
import { eventDates, eventTierText, featuredStatusText } from './rules'

export function useEventsViewModel() {
  const now = useNow(60_000)
  const featured = useResource('events/featured', [])
  /** True until the first answer since the page was opened. Until then, the failure of an earlier visit isn't shown. */
  const opening = ref(true)
  watch([featured.data, featured.error], () => (opening.value = false))
  const loading = computed(
    () => featured.loading.value || (opening.value && !!featured.errorText.value && featured.isLoading.value),
  )
  const events = computed(() => featured.data.value.items)
  /** An event's own page sets this, too, so that the user returns to the same event. */
  const { selectedEvent: selectedId } = storeToRefs(useWorkspace())
  const index = computed(() =>
    Math.max(
      events.value.findIndex(({ id }) => id === selectedId.value),
      0,
    ),
  )
  const selectedEvent = computed(() => events.value[index.value] ?? null)
  const selectedBackdrop = computed(() => {
    const cover = selectedEvent.value?.cover_url
    return cover ? `url(${JSON.stringify(cover)})` : 'var(--event-default-backdrop)'
  })

  const { turnTo, ...carousel } = useEventCarousel(events, index, (target) => {
    selectedId.value = events.value[target]!.id
  })

  function selectEvent(id: number) {
    const target = events.value.findIndex((event) => event.id === id)
    if (target >= 0 && target !== index.value) turnTo(target)
  }

  return {
    ...carousel,
    events,
    loading,
    error: featured.errorText,
    selectedEvent,
    selectedBackdrop,
    session: useSession().currentUser,
    eventTierText,
    statusText: (event: Parameters<typeof featuredStatusText>[0]) => featuredStatusText(event, now.value),
    dateRange: eventDates,
    selectEvent,
  }
}
