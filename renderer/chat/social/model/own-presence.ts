import { computed, ref } from 'vue'
import { socialPreferencesQuery } from '../../../core/social-preferences'
import type { NoticeSlot } from '../../../ui'

type OwnPresence = 'online' | 'invisible'

/** Whether friends see the user online. */
export function useOwnPresence(notice: NoticeSlot) {
  const query = socialPreferencesQuery()
  const presenceLoaded = ref(false)
  const presenceSaving = ref(false)
  let loading = false

  async function loadPresence() {
    if (loading) return
    loading = true
    const failed = notice.attempt('在线状态加载失败', { label: '重试', run: loadPresence })
    try {
      await query.load()
      presenceLoaded.value = true
    } catch (failure) {
      failed(failure)
    } finally {
      loading = false
    }
  }

  async function changePresence(presence?: OwnPresence) {
    if (!presence || !presenceLoaded.value || presenceSaving.value) return
    presenceSaving.value = true
    const failed = notice.attempt('在线状态保存失败，请重试')
    try {
      await query.save({ presence_visible: presence === 'online' })
    } catch (failure) {
      failed(failure)
    } finally {
      presenceSaving.value = false
    }
  }

  const preferences = computed(() => query.preferences)
  return { preferences, presenceLoaded, presenceSaving, loadPresence, changePresence }
}
