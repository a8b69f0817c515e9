import { computed, onScopeDispose, shallowRef } from 'vue'
import { bridge } from '../core/bridge'
import { useLatest } from '../core/data/latest'

const SHOWN_MS = 2000

/**
 * Copies texts, and sets `copied` for a moment after each. `mark` is then the value that the caller passed with the
 * text, such as a row's id. If copying fails, `copy` throws, and the caller tells the user. `isInvite` marks an invite
 * for others: the client won't offer the user to follow the code in it.
 */
export function useCopied<Mark = never>({ isInvite = false } = {}) {
  const last = shallowRef<{ mark: Mark | null } | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  const latest = useLatest()

  /** Removes the mark, for example when the screen changes. A copy that is still running won't be marked either. */
  function forget() {
    latest.end()
    clearTimeout(timer)
    last.value = null
  }
  onScopeDispose(forget)

  async function copy(text: string, mark: Mark | null = null) {
    const run = latest.begin()
    try {
      await (isInvite ? bridge().app.copyText(text, true) : bridge().app.copyText(text))
    } catch (failure) {
      if (!run.aborted) forget()
      throw failure
    }
    if (run.aborted) return
    last.value = { mark }
    clearTimeout(timer)
    timer = setTimeout(forget, SHOWN_MS)
  }

  return {
    copied: computed(() => last.value !== null),
    mark: computed(() => last.value?.mark ?? null),
    copy,
    forget,
  }
}
