import { ref, shallowRef } from 'vue'
import { api } from '../../../core/api'
import { inTime } from '../../../core/request'
import { cachedRef, fetchResource } from '../../../core/resources'
import { failureText } from '../../../ui'

/** The dialog of blocked players. Its load and its action exclude each other. */
export function useBlocks() {
  const blocks = cachedRef('blocks', [])
  const blocksOpen = ref(false)
  const blocksLoading = ref(false)
  const blocksError = ref('')
  const unblocking = ref<number | null>(null)
  const atWork = () => blocksLoading.value || unblocking.value !== null

  function openBlocks() {
    blocksOpen.value = true
    return loadBlocks()
  }

  async function loadBlocks() {
    if (atWork()) return
    blocksLoading.value = true
    blocksError.value = ''
    try {
      await inTime(fetchResource('blocks', [], { force: true }))
    } catch (failure) {
      blocksError.value = failureText(failure, '黑名单加载失败，请重试')
    } finally {
      blocksLoading.value = false
    }
  }

  async function unblock(userId: number) {
    if (atWork()) return
    unblocking.value = userId
    blocksError.value = ''
    try {
      await inTime(api.unblockUser(userId))
      blocks.value = blocks.value.filter(({ blocked_user_id }) => blocked_user_id !== userId)
    } catch (failure) {
      blocksError.value = failureText(failure, '移出黑名单失败，请重试')
    } finally {
      unblocking.value = null
    }
  }

  const blocksDialog = shallowRef<unknown>(null)
  return { blocks, blocksDialog, blocksOpen, blocksLoading, blocksError, unblocking, openBlocks, unblock }
}
