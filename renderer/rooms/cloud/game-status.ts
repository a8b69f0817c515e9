import type { CloudGameStatus } from '@vostrala/api/records/cloud-hosts'
import type { RoomDetail } from '@vostrala/api/records/rooms'
import { computed, watch } from 'vue'
import { accountKey, queryCache } from '../../core/data'
import { useResource } from '../../core/resources'

export type OnlineStatus = CloudGameStatus & Required<Pick<CloudGameStatus, 'mc'>>

const STALE_MS = 10_000
const REFETCH_MS = 15_000

/** The state that the room's cloud host reports about itself. It is only requested while the host is ready. */
export function useGameStatus(room: () => Pick<RoomDetail, 'id' | 'cloud_host'>, signedIn: () => boolean) {
  const roomId = () => room().id
  const hostId = () => room().cloud_host?.id ?? null
  const hostStatus = () => room().cloud_host?.status ?? null
  const enabled = computed(() => signedIn() && hostStatus() === 'ready')

  /** Forgets every status of this room. A status is requested by room, so it may describe the previous host. */
  function forget() {
    const cache = queryCache()
    for (const entry of cache.getEntries({ key: accountKey('cloud-game-status', [roomId()]) })) {
      cache.cancel(entry)
      if (!entry.active) cache.remove(entry)
      else {
        cache.setEntryState(entry, { status: 'pending', data: undefined, error: null })
        cache.invalidate(entry)
      }
    }
  }

  // The watcher is synchronous: the old status must be gone before the query reads the new host's entry and loads it.
  watch([roomId, hostId, hostStatus], ([now], [before]) => now === before && forget(), { flush: 'sync' })

  const query = useResource('cloud-game-status', () => [roomId(), hostId(), hostStatus()], {
    enabled,
    staleTime: STALE_MS,
    autoRefetch: REFETCH_MS,
  })

  const live = computed(() => (enabled.value ? query.data.value : null))
  return {
    /** The state of the machine, or undefined until it is known. */
    machineState: computed(() => live.value?.host_status),
    online: computed((): OnlineStatus | null =>
      live.value?.state === 'online' && live.value.mc ? { ...live.value, mc: live.value.mc } : null,
    ),
    reset() {
      forget()
      if (enabled.value) void query.refetch()
    },
  }
}
