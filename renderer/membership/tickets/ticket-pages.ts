import type { Page } from '@vostrala/api/records/page'
import { reactive, ref, watch, type Ref } from 'vue'
import type { Resource } from '../../core/resources'

/** A list that shows one page at a time. Each page is a cache entry of its own. */
export function useTicketPages<T extends Page<unknown>>(
  page: Ref<number>,
  { data, loading, isLoading, errorText, refetch }: Resource<T, null>,
) {
  /** The total from the last loaded page. It is kept so that the pager stays while another page loads or fails. */
  const total = ref<number>()
  watch(data, (answer) => (total.value = answer?.total ?? total.value), { immediate: true })
  return reactive({ page, data, total, loading, fetching: isLoading, errorText, retry: () => void refetch() })
}
