import { defineStore } from 'pinia'
import { computed } from 'vue'
import { failureText } from '../failure-text'
import { accountState } from './account-epoch'
import { storeContainer } from './store-container'

interface StaleData {
  /** The message about the failed refresh. Empty once the user has read it. */
  text: string
  refresh: () => Promise<unknown>
}

/** The data that is still shown although its refresh has failed, by its cache entry. */
const stale = accountState(() => new Map<object, StaleData>())

const useStore = defineStore('feedback', () => {
  function refreshFailed(shown: object, error: unknown, refresh: StaleData['refresh']) {
    // If a refresh fails several times in a row, only the first failure is reported.
    if (stale.value.has(shown)) return
    const reason = failureText(error, '')
    const text = '刷新失败，已保留上次内容' + (reason ? `：${reason}` : '')
    stale.value.set(shown, { text, refresh })
  }
  return {
    message: computed(() => [...stale.value.values()].findLast(({ text }) => text)?.text ?? ''),
    refreshFailed,
    /** Called when the data has been refreshed or no view shows it any more. */
    settled: (shown: object) => void stale.value.delete(shown),
    clear: () => stale.value.forEach((data) => (data.text = '')),
    retry: () => Promise.allSettled([...stale.value.values()].map(({ refresh }) => refresh())),
  }
})

/** The `feedback` store: the page's one message about shown data whose refresh has failed. */
export const useFeedback = () => useStore(storeContainer)
