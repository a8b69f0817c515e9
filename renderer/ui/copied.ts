import { onScopeDispose, readonly, ref } from 'vue'
import { bridge } from '../core/bridge'

const SHOWN_MS = 2000

/** Copies a text and says so for a moment. A failed write is the caller's to tell. */
export function useCopied() {
  const copied = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(timer))

  async function copy(text: string) {
    await bridge().app.copyText(text)
    copied.value = true
    clearTimeout(timer)
    timer = setTimeout(() => (copied.value = false), SHOWN_MS)
  }
  return { copied: readonly(copied), copy }
}
