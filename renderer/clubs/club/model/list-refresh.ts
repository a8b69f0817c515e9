import { watch } from 'vue'
import { fetchResource, type Resource } from '../../../core/resources'
import type { ClubPage } from './club-page'
import { useStep } from './step'

/** The refresh that the user asks for. It tells when it fails, unless that stands in the list's place already. */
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
  // A later refresh that came by itself has worked.
  watch(data, outdate)
  return { refreshing, refresh }
}
