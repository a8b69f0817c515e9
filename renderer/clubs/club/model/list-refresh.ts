import type { Ref } from 'vue'
import { refreshResources, type ResourceName } from '../../../core/data'
import { inTime } from '../../../core/request'
import type { ClubPage } from './club-page'
import { useStep } from './step'

/** The refresh that the user asks for. */
export function useListRefresh(page: ClubPage, name: ResourceName, loading: Readonly<Ref<boolean>>) {
  const { running: refreshing, run } = useStep(page, false)

  async function refresh(): Promise<void> {
    if (!loading.value) await run(true, '刷新失败', () => inTime(refreshResources([name])))
  }
  return { refreshing, refresh }
}
