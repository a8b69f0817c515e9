import type { CloudHost } from '@vostrala/api/records/cloud-hosts'
import { computed, onScopeDispose, ref, shallowRef, type Ref } from 'vue'
import { api } from '../../core/api'
import { inTime } from '../../core/request'
import { failureText } from '../../ui'

/** The user's own cloud hosts, as the server judges them for this room. A failed load is told in `error`. */
export function useOwnHosts(roomId: () => number, error: Ref<string>) {
  const hosts = shallowRef<CloudHost[]>([])
  const limit = ref(2)
  const activeCount = ref(0)
  const loading = ref(false)
  const loaded = ref(false)
  let loads = 0
  onScopeDispose(() => (loads += 1))

  /** True when this call brought the list. */
  async function load(): Promise<boolean> {
    const own = ++loads
    loading.value = true
    try {
      const reply = await inTime(api.listCloudHosts(roomId()))
      if (own !== loads) return false
      hosts.value = reply.items
      activeCount.value = reply.active_count
      limit.value = reply.limit
      loaded.value = true
      error.value = ''
      return true
    } catch (failure) {
      if (own === loads) error.value = failureText(failure, '云主机列表加载失败')
      return false
    } finally {
      if (own === loads) loading.value = false
    }
  }

  function remove(id: number) {
    hosts.value = hosts.value.filter((host) => host.id !== id)
  }

  return {
    hosts,
    limit,
    activeCount,
    loading,
    loaded,
    atLimit: computed(() => activeCount.value >= limit.value),
    load,
    remove,
    add(host: CloudHost) {
      // A load that ended while the creation ran has brought and counted it already.
      if (hosts.value.some(({ id }) => id === host.id)) return
      hosts.value = [host, ...hosts.value]
      if (host.status === 'creating' || host.status === 'ready') activeCount.value += 1
    },
    replace(next: CloudHost) {
      hosts.value = hosts.value.map((host) => (host.id === next.id ? next : host))
    },
  }
}
