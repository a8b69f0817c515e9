import type { Ref } from 'vue'
import { fetchResource } from '../../../core/resources'
import type { ClubPage } from './club-page'
import { useStep } from './step'

/** The refresh that the user asks for. Unlike one that comes by itself it tells when it fails. */
export function useListRefresh(
  page: ClubPage,
  name: 'club-gatherings' | 'club-rooms',
  loading: Readonly<Ref<boolean>>,
) {
  const { running: refreshing, run } = useStep(page, false)

  async function refresh(): Promise<void> {
    if (!loading.value)
      await run(true, '刷新失败', () => fetchResource(name, [page.clubId.value], { force: true }))
  }
  return { refreshing, refresh }
}
