import type { RecentRoom } from '@vostrala/api/records/rooms'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { api } from '../../../core/api'
import { RECENT_ROOMS_PER_PAGE } from '../../../core/api/page-sizes'
import { useResource } from '../../../core/resources'
import { useSession } from '../../../core/session'
import { useCopied, useToday } from '../../../ui'
import { groupByDay, pagerEntries } from './recent-rows'

const LAST_PAGE = 1_000_000

export function useRecentRoomsModel() {
  const route = useRoute()
  const router = useRouter()
  const { currentUser } = useSession()
  const userId = () => currentUser.value?.id
  const today = useToday()

  const page = computed(() => {
    const asked = Number(route.query.page)
    return Number.isSafeInteger(asked) && asked > 0 ? Math.min(asked, LAST_PAGE) : 1
  })
  const query = reactive(
    useResource('rooms/recent', () => [page.value], {
      // The user may come from a room that they have just left. A list from the cache would lack this room.
      staleTime: 0,
    }),
  )
  const pageCount = computed(() => Math.max(1, Math.ceil(query.data.total / RECENT_ROOMS_PER_PAGE)))

  const showPage = (next: number) => void router.replace({ query: { ...route.query, page: `${next}` } })
  function goPage(next: number) {
    if (next >= 1 && next <= pageCount.value && next !== page.value) showPage(next)
  }
  watch(
    () => query.status === 'success' && !query.isPlaceholderData && page.value > pageCount.value,
    (beyond) => beyond && goPage(pageCount.value),
    { immediate: true },
  )

  const viewingPlayer = ref(0)
  const { mark, copy, forget } = useCopied<number>()
  const copyError = ref('')
  const dismissingRoom = shallowRef<RecentRoom | null>(null)

  watch([page, userId], () => {
    viewingPlayer.value = 0
    forget()
    copyError.value = ''
  })
  watch(userId, (id) => {
    dismissingRoom.value = null
    // After a sign-out the router is opening the sign-in page, and `showPage` would cancel that.
    if (id && page.value !== 1) showPage(1)
  })

  async function copyRoom({ id, code }: RecentRoom): Promise<void> {
    copyError.value = ''
    const user = userId()
    try {
      await copy(code, id)
    } catch {
      if (user === userId()) copyError.value = '复制房号失败，请重试'
    }
  }

  return {
    page,
    pageCount,
    pageNumbers: computed(() => pagerEntries(page.value, pageCount.value)),
    groups: computed(() => groupByDay(query.data.items, today.value)),
    query,
    viewingPlayer,
    copiedRoom: computed(() => mark.value ?? 0),
    copyError,
    dismissingRoom,
    goPage,
    copyRoom,
    remoteDismiss: ({ id }: RecentRoom) => api.dismissRoom(id),
  }
}
