import { watch } from 'vue'
import { fetchResource, type Resource } from '../../../core/resources'
import type { ClubPage } from './club-page'
import { useStep } from './step'

/** The refresh button of a list. A failure is reported, unless it is already shown in place of the list. */
export function useListRefresh(
  page: ClubPage,
  name: 'club-gatherings' | 'club-rooms',
  { data, errorText }: Resource<unknown>,
) {
  const { running: refreshing, run, outdate } = useStep(page, false)
  const refresh = () =>
    run(true, '刷新失败', () =>
      fetchResource(name, [page.clubId.value], { force: true }).catch((failure: unknown) => {
        if (!errorText.value) throw failure
      }),
    )
  // New data has arrived, so the failure shown for an earlier refresh is outdated.
  watch(data, outdate)
  return { refreshing, refresh }
}
