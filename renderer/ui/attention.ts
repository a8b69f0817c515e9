import { readonly, ref, watch, type Ref } from 'vue'
import { findEditor, isWriting, roomOnboardingOpen, softwareOnboardingActive } from '../teaching'

export const isTourOpen = (): boolean => softwareOnboardingActive.value || roomOnboardingOpen.value

/** Also one that steps back while the chat covers its part of the page. */
const isDialogThere = () => document.querySelector('dialog, [aria-modal="true"]') !== null

/** What has come unasked and has the user's time now. Its dialog may not be there yet. */
const letIn = new Set<AbortSignal>()

/**
 * The user is in a dialog, in a tour or in the middle of a sentence: what comes unasked waits, or is only offered.
 * With an element, only sentences in there count.
 */
export const isUserOccupied = (within?: Element | null): boolean =>
  letIn.size > 0 || isTourOpen() || isDialogThere() || isWriting(within ?? undefined)

/** So soon after a sentence the next one may follow. */
const PAUSE_MS = 3000

/** Resolves when the user has time for what they didn't ask for. */
export async function userIsFree(signal: AbortSignal): Promise<void> {
  let lastBusy = Date.now()
  while (!signal.aborted) {
    if (isUserOccupied()) lastBusy = Date.now()
    else if (!findEditor() || Date.now() - lastBusy >= PAUSE_MS) return
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
}

/**
 * Whether to show what nobody asked for: from when the user has time for it until it is no longer wanted.
 * What must be loaded for it is loaded before, since the user may open something else meanwhile.
 */
export function useUnasked(isWanted: () => boolean, load?: () => Promise<unknown>): Readonly<Ref<boolean>> {
  const shown = ref(false)
  watch(
    isWanted,
    async (wanted, _before, onCleanup) => {
      const end = new AbortController()
      onCleanup(() => {
        end.abort()
        letIn.delete(end.signal)
      })
      shown.value = false
      if (!wanted) return
      await load?.().catch(() => {})
      await userIsFree(end.signal)
      if (end.signal.aborted) return
      letIn.add(end.signal)
      shown.value = true
    },
    { immediate: true },
  )
  return readonly(shown)
}
