import { ref, type Ref } from 'vue'
import { refreshResources, type ResourceName } from '../../../core/data'
import { inTime } from '../../../core/request'

/** The refresh that the user asks for. */
export function useListRefresh(name: ResourceName, loading: Readonly<Ref<boolean>>) {
  const refreshing = ref(false)

  async function refresh(): Promise<void> {
    if (refreshing.value || loading.value) return
    refreshing.value = true
    await inTime(refreshResources([name])).catch(() => {})
    refreshing.value = false
  }
  return { refreshing, refresh }
}
