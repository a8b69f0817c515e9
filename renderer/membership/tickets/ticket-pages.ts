import type { Page } from '@vostrala/api/records/page'
import { reactive, ref, watch } from 'vue'
import { useResource } from '../../core/data'

export const PAGE_SIZE = 10

/** A list of which one page is shown, each page a cache entry of its own. */
export function useTicketPages<T extends Page<unknown>>(
  name: 'ticket-batches' | 'ticket-ledger',
  fetchPage: (paging: { page: number; page_size: number }) => Promise<T>,
) {
  const page = ref(1)
  const { data, loading, isLoading, errorText, refetch } = useResource(
    name,
    () => [page.value],
    ({ params: [shown] }) => fetchPage({ page: shown, page_size: PAGE_SIZE }),
    () => null,
  )
  /** Outlives the page that told it, so that the pager stays while the next one loads or fails. */
  const total = ref<number>()
  watch(data, (answer) => (total.value = answer?.total ?? total.value), { immediate: true })
  return reactive({ page, data, total, loading, fetching: isLoading, errorText, retry: () => void refetch() })
}
