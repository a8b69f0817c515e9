import type { Page } from '@vostrala/api/records/page'
import { reactive, ref, watch, type Ref } from 'vue'
import type { Resource } from '../../core/resources'

/** A list of which one page is shown, each page a cache entry of its own. */
export function useTicketPages<T extends Page<unknown>>(
  page: Ref<number>,
  { data, loading, isLoading, errorText, refetch }: Resource<T, null>,
) {
  /** Outlives the page that told it, so that the pager stays while the next one loads or fails. */
  const total = ref<number>()
  watch(data, (answer) => (total.value = answer?.total ?? total.value), { immediate: true })
  return reactive({ page, data, total, loading, fetching: isLoading, errorText, retry: () => void refetch() })
}
