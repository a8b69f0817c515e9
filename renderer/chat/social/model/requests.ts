import type { FriendRequest } from '@vostrala/api/records/social'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { api } from '../../../core/api'
import { changeResource, useResource } from '../../../core/resources'
import { incomingRequests, outgoingRequests, refreshFriendRequests } from '../../../people'
import { failureText } from '../../../ui'

/** The dialog of friend requests. Its load and its actions run one at a time. */
export function useRequests() {
  const requestsDialog = shallowRef<{ open: () => void } | null>(null)
  const requestsLoading = ref(false)
  const batchBusy = ref(false)
  const requestsError = ref('')
  let isLoadError = false
  const selectedRequests = reactive(new Set<number>())

  async function alone(running: typeof batchBusy, otherwise: string, work: () => Promise<unknown>) {
    if (requestsLoading.value || batchBusy.value) return
    running.value = true
    requestsError.value = ''
    isLoadError = running === requestsLoading
    try {
      await work()
    } catch (failure) {
      requestsError.value = failureText(failure, otherwise)
    } finally {
      running.value = false
    }
  }

  const loadRequests = () => alone(requestsLoading, '好友申请加载失败', refreshFriendRequests)
  // If a later refresh brings the list, the failed load no longer matters.
  const { state } = useResource('friend-requests', [])
  watch(
    () => state.value.data,
    () => isLoadError && (requestsError.value = ''),
  )

  function openRequests() {
    requestsDialog.value?.open()
    return loadRequests()
  }

  watch(incomingRequests, (incoming) => {
    for (const id of selectedRequests)
      if (!incoming.some((request) => request.id === id)) selectedRequests.delete(id)
  })

  function toggleRequest(id: number) {
    if (!selectedRequests.delete(id)) selectedRequests.add(id)
  }

  function toggleAllRequests() {
    if (selectedRequests.size === incomingRequests.value.length) selectedRequests.clear()
    else for (const { id } of incomingRequests.value) selectedRequests.add(id)
  }

  async function settle(id: number, action: 'accept' | 'reject' | 'cancel') {
    const send = {
      accept: api.acceptFriendRequest,
      reject: api.rejectFriendRequest,
      cancel: api.cancelFriendRequest,
    }[action]
    await send(id)
    // The request is removed at once, because the new list may arrive much later and still show its buttons until then.
    const others = (requests: FriendRequest[]) => requests.filter((request) => request.id !== id)
    changeResource('friend-requests', [], ({ incoming, outgoing }) => ({
      incoming: others(incoming),
      outgoing: others(outgoing),
    }))
  }

  const settleRequest = (id: number, action: 'accept' | 'reject' | 'cancel') =>
    alone(batchBusy, '申请处理失败，请重试', () => settle(id, action))

  async function settleSelected(action: 'accept' | 'reject') {
    if (selectedRequests.size === 0) return
    await alone(batchBusy, '批量处理失败', async () => {
      const outcomes = await Promise.allSettled([...selectedRequests].map((id) => settle(id, action)))
      const failed = outcomes.filter(({ status }) => status === 'rejected').length
      selectedRequests.clear()
      if (failed) requestsError.value = `${outcomes.length - failed} 条已处理，${failed} 条失败，请重试`
    })
  }

  return {
    incomingRequests,
    outgoingRequests,
    requestCount: computed(() => incomingRequests.value.length),
    requestsDialog,
    requestsLoading,
    requestsError,
    batchBusy,
    selectedRequests,
    openRequests,
    closeRequests: () => selectedRequests.clear(),
    toggleRequest,
    toggleAllRequests,
    settleRequest,
    settleSelected,
  }
}
