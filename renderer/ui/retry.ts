import { computed, ref } from 'vue'

/**
 * A second try that shows that it runs, for as long as `work` takes. Another press begins another: the one that runs
 * may hang on a dead line.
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
