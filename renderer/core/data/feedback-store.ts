import { defineStore } from 'pinia'
import { computed } from 'vue'
import { accountState } from './account-epoch'
import { storeContainer } from './store-container'

/** What is shown although its refresh failed, with the words for it; none once the user has read them. */
const stale = accountState(() => new Map<object, string>())

const useStore = defineStore('feedback', () => {
  function refreshFailed(shown: object, error: unknown) {
    // A refresh that goes on failing is the same news.
    if (stale.value.has(shown)) return
    stale.value.set(shown, '刷新失败，已保留上次内容' + (error instanceof Error ? `：${error.message}` : ''))
  }
  return {
    message: computed(() => [...stale.value.values()].findLast(Boolean) ?? ''),
    refreshFailed,
    /** It has its answer, or nobody looks at it any more. */
    settled: (shown: object) => void stale.value.delete(shown),
    clear: () => stale.value.forEach((_text, shown) => stale.value.set(shown, '')),
  }
})

/** The `feedback` store: the page's one line about refreshes that failed behind shown data. */
export const useFeedback = () => useStore(storeContainer)
