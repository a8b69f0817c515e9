import { defineStore } from 'pinia'
import { ref } from 'vue'
import { storeContainer } from './store-container'

const useStore = defineStore('feedback', () => {
  const message = ref('')
  let timer: ReturnType<typeof setTimeout> | undefined

  function clear() {
    clearTimeout(timer)
    message.value = ''
  }

  function refreshFailed(error: unknown) {
    clearTimeout(timer)
    message.value = '刷新失败，已保留上次内容' + (error instanceof Error ? `：${error.message}` : '')
    timer = setTimeout(clear, 6000)
  }
  return { message, clear, refreshFailed }
})

/** The `feedback` store: the page's one line about a refresh that failed behind shown data. */
export const useFeedback = () => useStore(storeContainer)
