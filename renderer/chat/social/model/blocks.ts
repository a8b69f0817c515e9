import { computed, ref, shallowRef } from 'vue'
import { api } from '../../../core/api'
import { changeResource, useResource } from '../../../core/resources'
import { failureText } from '../../../ui'

/** The dialog of blocked players. */
export function useBlocks() {
  const blocksOpen = ref(false)
  // The list is loaded again whenever the dialog opens.
  const list = useResource('blocks', [], { enabled: blocksOpen, staleTime: 0 })
  const unblocking = ref<number | null>(null)
  const error = ref('')

  function openBlocks() {
    error.value = ''
    blocksOpen.value = true
  }

  async function unblock(userId: number) {
    if (list.loading.value || unblocking.value !== null) return
    unblocking.value = userId
    error.value = ''
    try {
      await api.unblockUser(userId)
      changeResource('blocks', [], (blocks) =>
        blocks.filter(({ blocked_user_id }) => blocked_user_id !== userId),
      )
    } catch (failure) {
      error.value = failureText(failure, '移出黑名单失败，请重试')
    } finally {
      unblocking.value = null
    }
  }

  return {
    blocks: list.data,
    blocksDialog: shallowRef<unknown>(null),
    blocksOpen,
    blocksLoading: list.loading,
    blocksError: computed(
      () => error.value || (list.errorText.value && failureText(list.error.value, '黑名单加载失败，请重试')),
    ),
    unblocking,
    openBlocks,
    unblock,
  }
}
