import { computed, ref, watch } from 'vue'
import { socialPreferencesQuery } from '../../../core/social-preferences'
import type { NoticeSlot } from '../../../ui'

type OwnPresence = 'online' | 'invisible'

const LOAD_FAILED = '在线状态加载失败'

/** Whether friends see the user online. */
export function useOwnPresence(notice: NoticeSlot) {
  const query = socialPreferencesQuery()
  const presenceLoaded = computed(() => query.loaded)
  const presenceSaving = ref(false)

  async function loadPresence() {
    const failed = notice.attempt(LOAD_FAILED, { label: '重试', run: loadPresence })
    try {
      await query.load()
    } catch (failure) {
      if (!query.loaded) failed(failure)
    }
  }
  // The preferences may also arrive through a refresh elsewhere. Then the failure is out of date.
  watch(presenceLoaded, () => notice.withdraw(LOAD_FAILED))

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
