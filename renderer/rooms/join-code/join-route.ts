import { ApiError } from '@vostrala/api/error'
import { ref, watch } from 'vue'
import {
  isNavigationFailure,
  NavigationFailureType,
  onBeforeRouteLeave,
  onBeforeRouteUpdate,
  useRoute,
  useRouter,
} from 'vue-router'
import { normalizeRoomCode } from '../../chat'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'

/** Finds the room for the code in the route, and opens the room's own route. */
export function useJoinRoute() {
  const route = useRoute()
  const router = useRouter()
  const code = ref('')
  const error = ref('')

  // When a newer navigation closes the join gate's question, the router reports this navigation as aborted, just as if
  // the user had declined. Only `newestTarget` shows the difference.
  let newestTarget = ''
  const note = ({ path }: { path: string }) => void (newestTarget = path)
  onBeforeRouteLeave(note)
  onBeforeRouteUpdate(note)

  async function handOver(id: number): Promise<void> {
    const failure = await router.replace({ name: 'room', params: { id }, query: route.query })
    if (newestTarget !== `/room/${id}`) return
    // The user has opened the same link again. This cancelled the navigation but starts no new one, so it is repeated.
    if (isNavigationFailure(failure, NavigationFailureType.cancelled)) return handOver(id)
    if (!isNavigationFailure(failure, NavigationFailureType.aborted)) return
    if (router.options.history.state.back) router.back()
    else await router.replace({ name: 'lobby' })
  }

  const searches = useLatest()
  watch(
    () => route.params.code,
    async (parameter) => {
      const search = searches.begin()
      if (route.name !== 'join') return
      code.value = normalizeRoomCode(parameter) ?? ''
      error.value = code.value ? '' : '房间号格式不对，请让好友重新分享一次'
      if (error.value) return
      try {
        const id = await api.resolveRoomCode(code.value)
        if (!search.aborted) await handOver(id)
      } catch (failure) {
        if (search.aborted) return
        error.value =
          failure instanceof ApiError && failure.status === 404
            ? `没有找到房间 ${code.value}，请确认房间号，或让好友重新分享一次`
            : failureText(failure, '查找房间失败')
      }
    },
    { immediate: true },
  )

  return { code, error }
}
