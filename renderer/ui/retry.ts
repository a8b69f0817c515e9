import { computed, ref } from 'vue'

/**
 * `retrying` is true while `work` runs. Each call of `retry` starts `work` again, even while it is running, because the
 * previous try may hang on a dead connection.
 */
export function useRetry(work: () => unknown) {
  const running = ref(0)
  async function retry() {
    running.value += 1
    try {
      await work()
    } finally {
      running.value -= 1
    }
  }
  return { retrying: computed(() => running.value > 0), retry }
}
