import { computed, onScopeDispose, shallowRef } from 'vue'
import { bridge } from '../core/bridge'
import { useLatest } from '../core/data/latest'

const SHOWN_MS = 2000

/**
 * Copies a text and says so for a moment. Where several things can be copied, `mark` says which one was: it holds what
 * the caller gave with the text, such as a row's id. A failed write is the caller's to tell. What the user copies to
 * invite others is an invite: the client won't offer them to follow the code in it.
 */
export function useCopied<Mark = never>({ isInvite = false } = {}) {
  const last = shallowRef<{ mark: Mark | null } | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  const latest = useLatest()

  /** For when the screen turns to something else: a copy still under way is not marked either. */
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
