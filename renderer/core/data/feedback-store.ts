import { defineStore } from 'pinia'
import { computed } from 'vue'
import { failureText } from '../failure-text'
import { accountState } from './account-epoch'
import { storeContainer } from './store-container'

interface StaleData {
  /** None once the user has read it. */
  text: string
  refresh: () => Promise<unknown>
}

/** What is shown although its refresh failed. */
const stale = accountState(() => new Map<object, StaleData>())

const useStore = defineStore('feedback', () => {
  function refreshFailed(shown: object, error: unknown, refresh: StaleData['refresh']) {
    // A refresh that goes on failing is the same news.
    if (stale.value.has(shown)) return
    const reason = failureText(error, '')
    const text = '刷新失败，已保留上次内容' + (reason ? `：${reason}` : '')
    stale.value.set(shown, { text, refresh })
  }
  return {
    message: computed(() => [...stale.value.values()].findLast(({ text }) => text)?.text ?? ''),
    refreshFailed,
    /** It has its answer, or nobody looks at it any more. */
    settled: (shown: object) => void stale.value.delete(shown),
    clear: () => stale.value.forEach((data) => (data.text = '')),
    retry: () => Promise.allSettled([...stale.value.values()].map(({ refresh }) => refresh())),
  }
})

/** The `feedback` store: the page's one line about refreshes that failed behind shown data. */
export const useFeedback = () => useStore(storeContainer)
